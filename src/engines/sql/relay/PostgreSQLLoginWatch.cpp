/*
 * Follows a PostgreSQL login until the server agrees to encryption or lets the client in. hear()
 * remembers a request for encryption, and allow() uses that up with the next answer, because later
 * ones are whole messages again.
 */
#include "engines/sql/relay/PostgreSQLLoginWatch.h"

#include "engines/sql/postgresql/PostgreSQLOpenLine.h"
#include "model/engine/DatabaseError.h"

#include <QtEndian>

using namespace Qt::StringLiterals;

void PostgreSQLLoginWatch::hear(const QByteArray &fromClient)
{
    constexpr quint32 requestForTLS = 80877103, requestForGSS = 80877104;
    const quint32 request = fromClient.size() == 8 ? qFromBigEndian<quint32>(fromClient.data() + 4) : 0;
    m_isAskingForEncryption = request == requestForTLS || request == requestForGSS;
}

qsizetype PostgreSQLLoginWatch::allow(const QByteArray &fromServer)
{
    if (std::exchange(m_isAskingForEncryption, false)) {
        m_isOver = fromServer.startsWith('S') || fromServer.startsWith('G');
        if (m_isOver || fromServer.startsWith('N'))
            return 1;
    }
    // R, a length of 8 and the code 0 tell the client that it is logged in.
    m_isOver = fromServer.startsWith("R\0\0\0\x08\0\0\0\0"_ba);
    const qint64 size = loginMessageSize(fromServer);
    // With 0 the message is held back until all of it has come.
    return size >= loginHeaderSize && size <= fromServer.size() ? size : 0;
}

QByteArray PostgreSQLLoginWatch::refusal(const QString &reason) const
{
    const QByteArray fields = "SFATAL\0VFATAL\0C28000\0M"_ba + reason.toUtf8() + "\0\0"_ba;
    QByteArray message(5, 'E');
    qToBigEndian<quint32>(fields.size() + 4, message.data() + 1);
    return message + fields;
}

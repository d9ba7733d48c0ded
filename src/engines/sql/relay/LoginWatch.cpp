#include "engines/sql/relay/LoginWatch.h"

#include "engines/sql/OpenLine.h"
#include "engines/sql/postgresql/PostgreSQLOpenLine.h"
#include "model/connection/Connection.h"

#include <QtEndian>
#include <mysql.h>
#include <mysqld_error.h>

using namespace Qt::StringLiterals;

namespace {

class PostgreSQLLoginWatch final : public LoginWatch {
public:
    void hear(const QByteArray &fromClient) override
    {
        constexpr quint32 requestForTLS = 80877103, requestForGSS = 80877104;
        const quint32 request = fromClient.size() == 8 ? qFromBigEndian<quint32>(fromClient.data() + 4) : 0;
        m_isAskingForEncryption = request == requestForTLS || request == requestForGSS;
    }

    qsizetype allow(const QByteArray &fromServer) override
    {
        if (std::exchange(m_isAskingForEncryption, false)) {
            m_isOver = fromServer.startsWith('S') || fromServer.startsWith('G');
            if (m_isOver || fromServer.startsWith('N'))
                return 1;
        }
        m_isOver = fromServer.startsWith("R\0\0\0\x08\0\0\0\0"_ba);
        const qint64 size = loginMessageSize(fromServer);
        return size >= loginHeaderSize && size <= fromServer.size() ? size : 0;
    }

    QByteArray refusal(const QString &reason) const override
    {
        const QByteArray fields = "SFATAL\0VFATAL\0C28000\0M"_ba + reason.toUtf8() + "\0\0"_ba;
        QByteArray message(5, 'E');
        qToBigEndian<quint32>(fields.size() + 4, message.data() + 1);
        return message + fields;
    }

private:
    /// The answer to that is a single byte.
    bool m_isAskingForEncryption = false;
};

/// The clients go on in plain text where a server offers no TLS, whatever they were told. So the first thing that they say
/// must be that they want it; what the server says counts for nothing.
class MySQLLoginWatch final : public LoginWatch {
public:
    void hear(const QByteArray &fromClient) override
    {
        // A packet begins with three bytes of its length and one of its place in the exchange. This one ends where in a
        // login the user's name would begin.
        constexpr quint32 header = 32 | 1 << 24;
        m_hasHeard = true;
        m_isOver = fromClient.size() >= 36 && qFromLittleEndian<quint32>(fromClient.data()) == header
            && (qFromLittleEndian<quint32>(fromClient.data() + 4) & CLIENT_SSL);
        if (!m_isOver)
            throw tlsNotOffered();
    }

    qsizetype allow(const QByteArray &fromServer) override { return fromServer.size(); }

    QByteArray refusal(const QString &reason) const override
    {
        const QByteArray text = "#28000" + reason.toUtf8();
        QByteArray packet(7, '\xFF');
        qToLittleEndian<quint32>(quint32(3 + text.size()) | (m_hasHeard ? 2 << 24 : 0), packet.data());
        qToLittleEndian<quint16>(ER_ACCESS_DENIED_ERROR, packet.data() + 5);
        return packet + text;
    }

private:
    bool m_hasHeard = false;
};

}

std::unique_ptr<LoginWatch> LoginWatch::forServerOf(const Connection &connection)
{
    switch (connection.type) {
    case DatabaseType::postgresql: return std::make_unique<PostgreSQLLoginWatch>();
    case DatabaseType::mysql: return std::make_unique<MySQLLoginWatch>();
    case DatabaseType::sqlite:
    case DatabaseType::mongodb: return nullptr;
    }
}

/*
 * Reads both sides of a MySQL login and throws before a password would go over a line that others
 * can read. The server's greeting comes first and leaves the name of its login method in
 * m_greetedMethod. The client's first packet is judged by that name, and later packets of the
 * server by whether they ask for another method. hear() also notes the place of the next packet,
 * which refusal() then takes.
 */
#include "engines/sql/relay/MySQLLoginWatch.h"

#include "engines/sql/OpenLine.h"
#include "engines/sql/mysql/MySQLLogin.h"

#include <QtEndian>
#include <mysql.h>
#include <mysqld_error.h>

using namespace Qt::StringLiterals;

// A packet begins with three bytes of its length and one of its place in the exchange.
static constexpr int headerSize = 4;

static bool isAmong(const char *methods, const QByteArray &method)
{
    return QByteArray(methods).split(',').contains(method);
}

void MySQLLoginWatch::hear(const QByteArray &fromClient)
{
    if (fromClient.size() < headerSize)
        return;
    const bool isFirst = fromClient[3] == 1;
    m_place = char(fromClient[3] + 1);
    // The request for TLS ends where in a login the user's name would begin.
    constexpr int requestSize = 32;
    // The request carries the client's flags but no name yet, and the login itself then follows
    // under TLS.
    m_isOver = isFirst && fromClient[0] == requestSize && fromClient.size() >= headerSize + requestSize
        && (qFromLittleEndian<quint32>(fromClient.data() + headerSize) & CLIENT_SSL);
    if (m_isOver || !isFirst)
        return;
    if (m_needsTLS)
        throw tlsNotOffered();
    if (!isAmong(mySQLMethods, m_greetedMethod.value_or("")))
        throw passwordWithheld();
}

qsizetype MySQLLoginWatch::allow(const QByteArray &fromServer)
{
    // A packet with the length 74 takes 78 bytes with its header; until they are all there, the
    // client gets nothing.
    const qsizetype size = fromServer.size() < headerSize
        ? headerSize
        : headerSize + (qFromLittleEndian<quint32>(fromServer.data()) & 0xFF'FFFF);
    if (size > fromServer.size())
        return 0;
    const QByteArray packet = fromServer.first(size).sliced(headerSize);
    const QByteArray firstByte = packet.first(std::min<qsizetype>(1, packet.size()));
    if (!m_greetedMethod) {
        const QByteArray withoutEnd = packet.endsWith('\0') ? packet.chopped(1) : packet;
        m_greetedMethod = withoutEnd.sliced(withoutEnd.lastIndexOf('\0') + 1);
        m_isOver = firstByte == "\xFF"; // a refusal, such as "Too many connections"
        return size;
    }
    // Further data, such as a packet that begins with 01, is neither an end nor a request for a
    // method, so it ends the login too.
    const bool asksForMethod = firstByte == "\xFE";
    m_isOver = firstByte == "\0"_ba || firstByte == "\xFF";
    if (!m_isOver && !(asksForMethod && isAmong(mySQLMethodsOnOpenLine, packet.sliced(1).split('\0').first())))
        throw passwordWithheld();
    return size;
}

QByteArray MySQLLoginWatch::refusal(const QString &reason) const
{
    QByteArray packet(headerSize + 3, '\xFF');
    const QByteArray text = "#28000" + reason.toUtf8();
    // This writes four bytes, so the place can only be set after it.
    qToLittleEndian<quint32>(quint32(3 + text.size()), packet.data());
    packet[3] = m_place;
    qToLittleEndian<quint16>(ER_ACCESS_DENIED_ERROR, packet.data() + headerSize + 1);
    return packet + text;
}

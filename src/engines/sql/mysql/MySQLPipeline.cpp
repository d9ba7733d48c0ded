#include "engines/sql/mysql/MySQLPipeline.h"

#include "model/engine/DatabaseError.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace {

/// This much finds room on the way while the server waits for us to read an answer. With more, both could wait for each
/// other.
constexpr qsizetype mostBytesUnderWay = 32 * 1024;

/// As long as it lives, statements share packets. A connection may begin with few of them.
struct PacketsFilled {
    explicit PacketsFilled(int socket) : socket(socket) { set(true); }
    ~PacketsFilled() { set(false); }
    Q_DISABLE_COPY_MOVE(PacketsFilled)

    void set(int holdBack) const { setsockopt(socket, IPPROTO_TCP, TCP_CORK, &holdBack, sizeof holdBack); }

    int socket;
};

}

MySQLPipeline::MySQLPipeline(MySQLConnection &connection, const QStringList &statements) : m_connection(connection)
{
    for (const QString &statement : statements)
        m_statements << statement.toUtf8();
    if (!m_connection.takesStatementsAhead())
        m_connection.readAnswersLeft();
}

MySQLPipeline::~MySQLPipeline()
{
    while (m_answerCount < m_sentCount) {
        try {
            readAnswer();
        } catch (const DatabaseError &) {
            // Whoever left these has heard of a failure before them, or asks for no answer.
        }
    }
}

QueryResult MySQLPipeline::next()
{
    // Small portions would fill many packets.
    if (m_bytesUnderWay <= mostBytesUnderWay / 2)
        sendAhead();
    m_connection.readAnswersLeft();
    return readAnswer();
}

void MySQLPipeline::sendAhead()
{
    const PacketsFilled filled(m_connection.socket());
    const auto mayGo = [this](const QByteArray &statement) {
        const bool isNext = m_sentCount == m_answerCount;
        return isNext
            || (m_connection.takesStatementsAhead() && m_bytesUnderWay + statement.size() <= mostBytesUnderWay);
    };
    while (m_sentCount < m_statements.size() && mayGo(m_statements[m_sentCount])) {
        m_connection.send(m_statements[m_sentCount]);
        m_bytesUnderWay += m_statements[m_sentCount++].size();
    }
}

QueryResult MySQLPipeline::readAnswer()
{
    m_bytesUnderWay -= m_statements[m_answerCount++].size();
    return m_connection.readAnswer();
}

#include "engines/sql/postgresql/PostgreSQLTransaction.h"

#include "engines/sql/LostConnection.h"
#include "model/engine/EngineQueue.h"

using Decoding = PostgreSQLConnection::Decoding;

static constexpr auto savepoint = "SAVEPOINT brindle";

PostgreSQLTransaction::PostgreSQLTransaction(PostgreSQLConnection &connection, Access access,
                                             const std::stop_token &stop, const QStringList &settings)
    : m_connection(connection),
      m_isSavepoint(connection.isInTransaction()),
      m_stop(m_isSavepoint ? std::stop_token() : stop)
{
    EngineQueue::throwIfCancelled(stop);
    if (connection.isInFailedTransaction())
        connection.runStatement(savepoint, {}); // which the server refuses
    const bool isReadOnly = access == Access::readOnly;
    m_pipeline.emplace(connection);
    sendAside(m_isSavepoint ? savepoint : isReadOnly ? "BEGIN READ ONLY" : "BEGIN");
    if (m_isSavepoint && isReadOnly)
        sendAside("SET TRANSACTION READ ONLY");
    for (const QString &setting : settings)
        sendAside(setting);
    send(PostgreSQLConnection::geometriesQuery);
    if (m_isSavepoint) // no stop ends the wait for its answer, which must not come only with that of a slow query
        m_pipeline->requestAnswers();
}

PostgreSQLTransaction::~PostgreSQLTransaction()
{
    m_pipeline.reset();
    // A cancel may have come late, and hit what was to end it.
    const bool isOver = m_isCommitted || !m_connection.isInTransaction()
        || (m_isSavepoint && m_hasSentEnd && !m_connection.isInFailedTransaction());
    if (!isOver)
        m_connection.runQuietly(m_isSavepoint ? "ROLLBACK TO brindle; RELEASE brindle" : "ROLLBACK");
}

void PostgreSQLTransaction::sendEnd()
{
    m_pipeline->sync(); // the end must come after a failure too
    if (m_isSavepoint) {
        sendAside("ROLLBACK TO brindle");
        sendAside("RELEASE brindle");
    } else {
        sendAside("ROLLBACK");
    }
    m_pipeline->sync();
    m_hasSentEnd = true;
}

PostgreSQLConnection::Reply PostgreSQLTransaction::receive(const std::stop_token &stop, Decoding decoding)
{
    if (!m_hasSentEnd)
        m_pipeline->flush();
    if (!std::exchange(m_hasBegun, true))
        m_connection.noteGeometries(m_pipeline->receive(m_stop, decoding).result);
    return m_pipeline->receive(stop, decoding);
}

void PostgreSQLTransaction::commit()
{
    EngineQueue::throwIfCancelled(m_stop);
    const auto run = [&](const char *sql) {
        send(sql);
        m_pipeline->sync();
        receive(m_stop);
    };
    if (m_isSavepoint)
        run("RELEASE brindle");
    else
        reportingUnknownOutcome(m_connection, [&] { run("COMMIT"); }, [] { return true; });
    m_isCommitted = true;
}

#include "engines/sql/postgresql/PostgreSQLTransaction.h"

#include "engines/sql/LostConnection.h"

PostgreSQLTransaction::PostgreSQLTransaction(PostgreSQLConnection &connection, Access access,
                                             const std::stop_token &stop, const QString &settings)
    : m_connection(connection),
      m_isSavepoint(connection.isInTransaction())
{
    const bool isReadOnly = access == Access::readOnly;
    if (m_isSavepoint) {
        // Without the stop: a cancel while no savepoint stands would fail the user's transaction.
        const QString begin = isReadOnly ? "SAVEPOINT brindle; SET TRANSACTION READ ONLY" : "SAVEPOINT brindle";
        connection.runScript(begin + "; " + settings, {});
        return;
    }
    try {
        connection.runScript((isReadOnly ? "BEGIN READ ONLY; " : "BEGIN; ") + settings, stop);
    } catch (...) {
        rollBack();
        throw;
    }
}

PostgreSQLTransaction::~PostgreSQLTransaction()
{
    if (!m_isCommitted)
        rollBack();
}

void PostgreSQLTransaction::rollBack() noexcept
{
    if (m_connection.isInTransaction())
        m_connection.runQuietly(m_isSavepoint ? "ROLLBACK TO brindle; RELEASE brindle" : "ROLLBACK");
}

void PostgreSQLTransaction::commit(const std::stop_token &stop)
{
    if (m_isSavepoint)
        m_connection.runScript("RELEASE brindle", {});
    else
        reportingUnknownOutcome(m_connection, [&] { m_connection.runScript("COMMIT", stop); }, [] { return true; });
    m_isCommitted = true;
}

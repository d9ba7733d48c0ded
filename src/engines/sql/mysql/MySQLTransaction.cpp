#include "engines/sql/mysql/MySQLTransaction.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "platform/Log.h"

#include <mysqld_error.h>

using MySQLExecution::runStatement;

/// Outside a strict SQL mode the server cuts or replaces a value that does not fit its column, and only warns.
static void checkValuesWereKept(MySQLConnection &connection)
{
    if (!connection.hasWarnings())
        return;
    static const QList<qint64> adjustments { ER_BAD_NULL_ERROR,   ER_WARN_DATA_OUT_OF_RANGE,
                                             WARN_DATA_TRUNCATED, ER_TRUNCATED_WRONG_VALUE,
                                             ER_DATA_TOO_LONG,    ER_TRUNCATED_WRONG_VALUE_FOR_FIELD };
    const QueryResult warnings = connection.execute("SHOW WARNINGS");
    for (qsizetype row = 0; row < warnings.rowCount; ++row) {
        const auto text = [&](int column) { return warnings.value(row, column).description(); };
        if (text(0) == "Warning" && adjustments.contains(text(1).toLongLong()))
            throw DatabaseError::queryFailed("A value does not fit its column: " + text(2));
    }
}

static void runChange(MySQLConnection &connection, const TransactionStatement &statement, const std::stop_token &stop)
{
    const auto read = [&](const QString &sql) { return runStatement(connection, sql, stop); };
    runStatement(connection, statement.sql, stop);
    const qint64 changedRows = connection.foundRows();
    checkValuesWereKept(connection);
    checkRowCount(statement, changedRows, read);
    if (!statement.storedRow || statement.storedRow->query.isEmpty())
        return;
    // A row always gets in; but its key may have been stored in another form than typed, and does not find it then.
    const QueryResult row = read(statement.storedRow->query);
    statement.storedRow->answer = row.rowCount == 1 ? std::make_shared<const QueryResult>(row) : nullptr;
}

namespace MySQLTransaction {

bool rollBack(MySQLConnection &connection, const QString &command)
{
    try {
        connection.execute(command);
        return !connection.hasWarnings();
    } catch (const DatabaseError &error) {
        // The connection is broken, and the server rolls back by itself.
        logError("MySQLEngine", "Could not roll back: " + error.detail());
        return true;
    }
}

void run(MySQLConnection &connection, const QList<TransactionStatement> &statements, const std::stop_token &stop)
{
    if (connection.isInTransaction())
        throw transactionIsOpen();
    const auto suspension = suspendAutocommit(connection);
    try {
        checkShownCells(statements, [&](const QString &sql) { return runStatement(connection, sql, stop); });
        for (const TransactionStatement &statement : statements)
            runForRow(statement, [&] { runChange(connection, statement, stop); });
        EngineQueue::throwIfStopped(stop);
        reportingUnknownOutcome(connection, [&] { connection.execute(commit); }, [] { return true; });
    } catch (const DatabaseError &error) {
        if (rollBack(connection))
            throw;
        throw error.after("A table without transactions has kept the changes made before.");
    }
}

}

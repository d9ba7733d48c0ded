/*
 * Gets the plan of a statement, either estimated without running it or measured by running it. The
 * entry points differ in what they put around the statement: nothing, a savepoint or transaction
 * that is rolled back, or a read-only transaction. They all hand over to one reader, which sends
 * opening, statement and undoing through a pipeline and takes the answers in that order. Session
 * settings changed on the way are put back by scope guards, so an exception restores them too.
 */
#include "engines/sql/mysql/MySQLPlans.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "engines/sql/mysql/MySQLReadOnly.h"
#include "engines/sql/mysql/MySQLTransaction.h"
#include "model/sql/PlainReading.h"
#include "model/sql/SQLEffects.h"

/// Newer MySQL has a second form of JSON plans and prefers it; the plan's tree is read from the first.
static bool usesNewerPlanFormat(MySQLConnection &connection)
{
    if (connection.isMariaDB())
        return false;
    // SHOW gives no row where the server lacks the variable, while selecting it by name would
    // fail. No row counts as the older format.
    const QueryResult setting = connection.execute("SHOW SESSION VARIABLES LIKE 'explain_json_format_version'");
    return setting.rowCount > 0 && setting.rows->bytes(0, 1) == "2";
}

namespace MySQLPlans {

QueryPlanResult read(MySQLConnection &connection, const QString &sql, bool analyze, const std::stop_token &stop,
                     const QString &undoing, const QString &opening)
{
    bool isUndone = undoing.isEmpty();
    // Locals go in reverse order: the pipeline first reads the answers still due, then the plan
    // format is set back, and this comes last. It acts only if no good answer to `undoing` was
    // read.
    const auto undo = qScopeGuard([&] { isUndone || MySQLTransaction::rollBack(connection, undoing); });
    const bool switchesFormat = !analyze && usesNewerPlanFormat(connection);
    if (switchesFormat)
        connection.execute("SET SESSION explain_json_format_version = 1");
    const auto switchBack = qScopeGuard([&] {
        if (switchesFormat)
            connection.runQuietly("SET SESSION explain_json_format_version = 2");
    });
    const QString measure = connection.isMariaDB() ? "ANALYZE FORMAT=JSON " : "EXPLAIN ANALYZE ";
    QStringList texts { opening, (analyze ? measure : "EXPLAIN FORMAT=JSON ") + sql, undoing };
    // Each `next()` below answers one text left here, so without `opening` and `undoing` a single
    // call remains.
    texts.removeAll(QString());
    MySQLPipeline statements(connection, texts);
    // A stop must not hit it, since the statement is on its way.
    if (!opening.isEmpty())
        statements.next();
    const CancelOnStop cancel(stop, endingStatement(connection, connection.leaving));
    const QueryResult result = statements.next();
    if (!isUndone) {
        statements.next();
        isUndone = true;
    }
    QStringList pieces;
    for (qsizetype row = 0; row < result.rows->count(); ++row)
        pieces << fromUtf8(result.rows->bytes(row, 0));
    if (analyze && !connection.isMariaDB())
        return { QueryPlanResult::Kind::text, pieces.join('\n') };
    return { QueryPlanResult::Kind::json, pieces.join("") };
}

QueryPlanResult measure(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    // With autocommit off a change also waits for a commit, so this counts as a transaction.
    const bool isInTransaction = connection.wasInTransaction() || !connection.hasAutocommit();
    return reportingUnknownOutcome(
        connection, [&] { return read(connection, sql, true, stop); },
        [&] { return maySaveChanges(sql, DatabaseType::mysql, isInTransaction); });
}

QueryPlanResult readAndUndo(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    // A full rollback would also take what the user did earlier in the transaction.
    if (connection.isInTransaction())
        return read(connection, sql, false, stop, "ROLLBACK TO brindle", "SAVEPOINT brindle");
    if (!connection.hasAutocommit())
        return read(connection, sql, false, stop, MySQLTransaction::rollback);
    // Runs after `read` has rolled back; turning autocommit on before that would commit what
    // planning wrote.
    const auto resume = qScopeGuard([&] { MySQLTransaction::resumeAutocommit(connection); });
    return read(connection, sql, false, stop, MySQLTransaction::rollback, MySQLTransaction::suspendingAutocommit);
}

QueryPlanResult analyzeReading(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    requireBoundByReadOnlySession(sql);
    // An open transaction cannot become read-only any more.
    const bool isNested = connection.isInTransaction();
    if (isNested && !plainlyReads(SQLLexer::statements(sql, DatabaseType::mysql).value(0), DatabaseType::mysql))
        throw DatabaseError::refusedAsReadOnly("In a transaction this statement could change something.");
    if (!isNested)
        connection.execute("SET TRANSACTION READ ONLY");
    // It holds for one transaction, so a failure would leave it to the user's next statement.
    return read(connection, sql, true, stop, isNested ? QString() : MySQLTransaction::rollback);
}

}

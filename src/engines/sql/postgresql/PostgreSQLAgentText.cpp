/*
 * Runs an agent's SQL on a connection of its own under the role, search path and read-only state
 * of the user's session. These are read from the user's connection as a list of statements, which
 * is replayed at the start of the agent's transaction and ends with it. Text that cannot run
 * inside a transaction runs as written instead, but only if the agent's session already has the
 * same settings.
 */
#include "engines/sql/postgresql/PostgreSQLAgentText.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/postgresql/PostgreSQLExecution.h"
#include "model/editing/SQLMutationBuilder.h"
#include "model/sql/SQLEffects.h"

#include <QScopeGuard>

using Decoding = PostgreSQLConnection::Decoding;
using Stop = const std::stop_token &;

namespace {

/// Unlike a query, SHOW takes no snapshot for the user's transaction. A cancel would fail that, so there is no stop.
QStringList settingsOf(PostgreSQLConnection &connection, const QStringList &names)
{
    // All the SHOWs go off before one sync, and the answers come back in the order sent. The names
    // enter the SQL unquoted, so they must be plain setting names.
    PostgreSQLPipeline answers(connection);
    for (const QString &name : names)
        answers.send("SHOW " + name, {});
    answers.sync();
    QStringList values;
    for (qsizetype index = 0; index < names.size(); ++index)
        values << fromUtf8(answers.receive({}, Decoding::forDisplay).result.rows->bytes(0, 0));
    return values;
}

/// What must be able to commit by itself cannot run inside a transaction.
bool fitsIntoTransaction(const QString &sql)
{
    const auto statements = SQLLexer::statements(sql, DatabaseType::postgresql);
    // Alone these would be of no use, which the server then says.
    if (statements.size() == 1 && statements.first().first().isAnyWord({ u"LOCK", u"SAVEPOINT" }))
        return false;
    const auto endsIt = [](const QList<SQLToken> &statement) {
        return effectsOf(statement, DatabaseType::postgresql).transaction != SQLEffects::Transaction::none;
    };
    // A text that begins or ends a transaction itself, such as one with COMMIT, would break the
    // one wrapped around it.
    return std::ranges::none_of(statements, endsIt) && !maySavePart(sql, DatabaseType::postgresql, false);
}

QueryResult runInTransaction(PostgreSQLConnection &connection, const PostgreSQLLikeness &here, const QString &sql,
                             Stop stop)
{
    PostgreSQLExecution::openTransaction(connection, QStringList("BEGIN") + PostgreSQLAgentText::settings(here), stop);
    // After a successful COMMIT no transaction is open and this does nothing; after a failure at
    // any step it rolls back, so the connection can be used again.
    const auto undo = qScopeGuard([&connection] {
        if (connection.isInTransaction())
            connection.runQuietly("ROLLBACK");
    });
    const QueryResult result = namingLocks([&] { return PostgreSQLExecution::runAsWritten(connection, sql, stop); });
    PostgreSQLExecution::runAsWritten(connection, "COMMIT", stop);
    return result;
}

}

namespace PostgreSQLAgentText {

PostgreSQLLikeness likenessOf(PostgreSQLConnection &connection)
{
    if (connection.isInFailedTransaction()) {
        throw DatabaseError::queryFailed(
            "The user's transaction has failed, and until it ends the server does not tell "
            "where names lead there. Try again later.");
    }
    // The order matters: the server checks a role against the session's user, so that user is set
    // first.
    static const QStringList names { "session_authorization", "role", "search_path" };
    // The read-only default is asked for last, apart from the names, because it becomes a
    // statement of its own below and not a set_config call.
    const QStringList values = settingsOf(connection, names + QStringList("default_transaction_read_only"));
    const SQLMutationBuilder builder(DatabaseType::postgresql);
    QStringList calls;
    for (qsizetype index = 0; index < names.size(); ++index) {
        // The last argument, true, limits the setting to the transaction. The schema is written
        // out so that the call does not depend on the search path being changed.
        calls << QString("pg_catalog.set_config('%1', %2, true)")
                     .arg(names[index], builder.literal(DatabaseValue::text(values[index])));
    }
    QStringList settings { "SELECT " + calls.join(", ") };
    if (values.last() == "on")
        settings << "SET TRANSACTION READ ONLY";
    return { settings, connection.isInTransaction() };
}

QStringList settings(const PostgreSQLLikeness &here)
{
    // The limit comes first, so it already holds while the other settings are applied; without a
    // likeness it is the only one.
    return QStringList(PostgreSQLExecution::setLimit("lock_timeout", agentsLockWait)) + here.settings;
}

// Tries a transaction first, and falls back to running the text as written if it does not fit into
// one or the server refuses it there.
QueryResult run(PostgreSQLConnection &connection, const PostgreSQLLikeness &here, const QString &sql, Stop stop)
{
    constexpr auto refusalInTransaction = "25001";
    PostgreSQLExecution::requireNoTransaction(connection);
    try {
        if (fitsIntoTransaction(sql))
            return runInTransaction(connection, here, sql, stop);
    } catch (const DatabaseError &error) {
        // When this refusal arrives, runInTransaction has already rolled back, so the second run
        // below repeats no change.
        if (error.sqlState() != refusalInTransaction) // as of VACUUM
            throw;
    }
    // Here nothing can be set for the text alone, so the agent's own session must already match.
    // Both lists come from likenessOf(), so equal settings give equal texts. An empty list asks
    // for no likeness.
    if (!here.settings.isEmpty() && here.settings != likenessOf(connection).settings) {
        throw DatabaseError::queryFailed(
            "Not run: the user has set another role, search path or read-only state, which "
            "an agent can take over only for what runs inside a transaction.");
    }
    const auto rollBack = [&] {
        connection.runQuietly("ROLLBACK");
        return true;
    };
    return runWhole([&] { return connection.isInTransaction(); }, rollBack,
                    [&] { return PostgreSQLExecution::runAsWritten(connection, sql, stop); });
}

bool remembersReading(PostgreSQLConnection &connection)
{
    // "read committed" and "read uncommitted" take a new snapshot for each statement and give
    // false; "repeatable read" and "serializable" give true. With no transaction open, the server
    // is not asked.
    return connection.isInTransaction()
        && !settingsOf(connection, { "transaction_isolation" }).first().startsWith("read ");
}

}

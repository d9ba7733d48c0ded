#include "engines/sql/postgresql/PostgreSQLExecution.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "model/engine/EngineQueue.h"
#include "model/sql/SQLEffects.h"
#include "model/sql/SQLNames.h"
#include "platform/Log.h"

#include <ranges>

using namespace std::chrono_literals;
using Stop = const std::stop_token &;

namespace {

/// The server sees no error in being asked to commit a failed transaction: it answers ROLLBACK.
QueryResult runCommit(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    const PostgreSQLConnection::Reply reply = connection.runScript(sql, stop);
    if (reply.commandTag == "ROLLBACK") {
        throw DatabaseError::queryFailed(
            "Nothing was saved: a statement of the transaction had failed, so the server rolled it back.");
    }
    return reply.result;
}

/// Only a script's first statement can meet a failed transaction, and it goes alone: what follows may count on a
/// COMMIT having saved, and cannot be told its encoding before the transaction has been left.
QueryResult runInFailedTransaction(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    const auto statements = SQLLexer::statements(sql, DatabaseType::postgresql);
    const qsizetype end = statements.size() > 1 ? statements.first().last().end() : sql.size();
    if (effectsOf(statements.value(0), DatabaseType::postgresql).transaction == SQLEffects::Transaction::commits)
        return runCommit(connection, sql.left(end), stop);
    const QueryResult first = connection.runScript(sql.left(end), stop).result;
    return end == sql.size() ? first : connection.runScript(sql.mid(end), stop).result;
}

/// What is misspelt or missing is noticed first, and elsewhere than in the code of a procedure, which would be named.
bool neverBegan(const DatabaseError &error)
{
    return error.sqlState().startsWith("42") && !error.detail().contains("PL/pgSQL");
}

/// Whether the procedure that `sql` calls, or one of the same name, can commit. Where that is not known it may.
bool mayHaveCommitted(PostgreSQLConnection &connection, const QString &sql)
{
    const QList<SQLToken> call = SQLLexer::statements(sql, DatabaseType::postgresql).first();
    if (!call.first().isWord(u"CALL"))
        return true;
    const auto bracket = std::ranges::find_if(call, [](const SQLToken &token) { return token.isSymbol('('); });
    const SQLToken &name = *std::prev(bracket);
    const bool isQuoted = name.kind == SQLToken::Kind::quotedName;
    const QString known = isQuoted ? withoutQuotes(name.text) : name.text.toString().toLower();
    try {
        const auto reply = connection.runStatement(
            "SELECT prosrc FROM pg_catalog.pg_proc WHERE prokind = 'p' AND proname = $1", {}, { known });
        const QueryResult &sources = reply.result;
        return sources.rowCount == 0
            || std::ranges::any_of(std::views::iota(qsizetype(0), sources.rowCount),
                                   [&](qsizetype row) { return mayCommit(sources.value(row, 0).description()); });
    } catch (const DatabaseError &) {
        return true;
    }
}

}

namespace PostgreSQLExecution {

void requireNoTransaction(const PostgreSQLConnection &connection)
{
    if (connection.isInTransaction())
        throw transactionIsOpen();
}

void openTransaction(PostgreSQLConnection &connection, const QStringList &steps, Stop stop)
{
    requireNoTransaction(connection);
    try {
        connection.runScript(steps.join("; "), stop);
    } catch (...) {
        connection.runQuietly("ROLLBACK");
        throw;
    }
}

QueryResult runAsWritten(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    logInfo("PGEngine", QString("execute: %1 characters").arg(sql.size()));
    const bool isInTransaction = connection.isInTransaction();
    const auto run = [&] {
        try {
            return connection.isInFailedTransaction() ? runInFailedTransaction(connection, sql, stop)
                                                      : connection.runScript(sql, stop).result;
        } catch (const DatabaseError &error) {
            if (neverBegan(error) || !maySavePart(sql, DatabaseType::postgresql, isInTransaction)
                || !mayHaveCommitted(connection, sql))
                throw;
            throw afterSavingPart(error);
        }
    };
    return reportingUnknownOutcome(connection, run,
                                   [&] { return maySaveChanges(sql, DatabaseType::postgresql, isInTransaction); });
}

QueryResult runAsTyped(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    const bool hadFailed = connection.isInFailedTransaction();
    try {
        return runAsWritten(connection, sql, stop);
    } catch (const DatabaseError &error) {
        if (hadFailed || !connection.isInFailedTransaction())
            throw;
        constexpr auto isLost
            = " The server rolls back the whole transaction: end it with ROLLBACK, or go back to a savepoint.";
        throw error.after((error.carriedOut() + isLost).trimmed());
    }
}

QString setLimit(const QString &setting, std::chrono::milliseconds limit)
{
    // 0 would mean no limit at all.
    return QString("SET LOCAL %1 = '%2ms'").arg(setting).arg(std::max(limit, 1ms).count());
}

}

#include "engines/sql/mysql/MySQLExecution.h"

#include "engines/sql/LostConnection.h"
#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/ScriptProgress.h"
#include "model/sql/SQLEffects.h"
#include "model/sql/SQLNames.h"
#include "model/sql/SplitSQLStatements.h"
#include "platform/Log.h"

#include <QElapsedTimer>
#include <QRegularExpression>

using OpenTransaction = ScriptProgress::OpenTransaction;

namespace {

std::optional<qint64> changedRowCount(const MySQLConnection &connection, const QString &sql, const QueryResult &result)
{
    const SQLToken command = SQLLexer::firstWord(sql, DatabaseType::mysql);
    const bool changesRows = effectsOf(command).changesRows;
    const qint64 affected = connection.affectedRows();
    // CREATE TABLE … SELECT, and MariaDB's SET STATEMENT … FOR … and blocks outside of routines. A procedure may give rows
    // beside.
    const bool mayChange = command.isAnyWord({ u"CREATE", u"BEGIN", u"CALL", u"SET" });
    if (mayChange && affected > 0)
        return affected;
    // What a table without transactions has got, a rollback leaves there.
    if (command.isWord(u"ROLLBACK") && connection.hasWarnings())
        return unknownRowCount;
    if (!result.columns.isEmpty()) // RETURNING gives a row for each, and no count
        return changesRows ? std::optional(result.rowCount) : std::nullopt;
    // Of a procedure MySQL counts only the last statement.
    if (command.isWord(u"CALL") && !connection.isMariaDB())
        return unknownRowCount;
    const bool isChange = changesRows || command.isAnyWord({ u"WITH", u"LOAD", u"CALL", u"EXECUTE" });
    return isChange ? std::optional(affected) : std::nullopt;
}

bool choosesRole(const QString &sql)
{
    return SQLLexer::firstWord(sql, DatabaseType::mysql).isWord(u"SET")
        && SQLLexer::statements(sql, DatabaseType::mysql).first().value(1).isWord(u"ROLE");
}

bool mayChooseAccess(const QString &sql)
{
    return sql.contains("read", Qt::CaseInsensitive) && SQLLexer::firstWord(sql, DatabaseType::mysql).isWord(u"SET");
}

/// Servers differ in the variable's name, and some have both.
bool isSetReadOnly(MySQLConnection &connection)
{
    const QueryResult settings = connection.execute("SHOW SESSION VARIABLES LIKE 't%read_only'");
    return settings.rowCount > 0 && settings.value(0, 1).description() == "ON";
}

/// Whether the server has refused a statement before it began. Of a procedure the error then names that itself: no such
/// one is there, its arguments do not fit, or the user may not run it.
bool neverBegan(const QString &sql, const DatabaseError &error)
{
    if (!maySavePart(sql, DatabaseType::mysql, false))
        return error.sqlState().startsWith("42");
    const QList<SQLToken> statement = SQLLexer::statements(sql, DatabaseType::mysql).first();
    const auto bracket = std::ranges::find_if(statement, [](const SQLToken &token) { return token.isSymbol('('); });
    const QString name = (bracket - 1)->text.toString().remove('`');
    const QRegularExpression named("\\." + QRegularExpression::escape(name) + "(?=[ ;']|$)");
    return error.sqlState() == "42000" && error.detail().contains(named);
}

/// "shop.basket", or only "basket": what a statement changes is named before all else. Its keywords come along.
QStringList tablesIn(const QList<SQLToken> &statement)
{
    QStringList names;
    SQLToken previous;
    for (const SQLToken &token : statement) {
        if (token.isSymbol('(') || token.isAnyWord({ u"SET", u"VALUES", u"VALUE", u"SELECT", u"WHERE" }))
            break;
        const bool isQuoted = token.kind == SQLToken::Kind::quotedName;
        const QString name = isQuoted ? withoutQuotes(token.text) : token.text.toString();
        if (previous.isSymbol('.') && !names.isEmpty())
            names.last() += '.' + name;
        else if (isQuoted || token.kind == SQLToken::Kind::word)
            names << name;
        previous = token;
    }
    return names;
}

/// Such a one has changed nothing when it fails.
bool addsOneRow(const QList<SQLToken> &statement)
{
    const auto values = std::ranges::find_if(
        statement, [](const SQLToken &token) { return token.isAnyWord({ u"VALUES", u"VALUE", u"SET", u"SELECT" }); });
    return statement.first().isAnyWord({ u"INSERT", u"REPLACE" }) && values != statement.end()
        && !values->isWord(u"SELECT") && std::none_of(values, statement.end(), [](const SQLToken &token) {
               return token.isSymbol(',') && token.depth == 0;
           });
}

/// Whether a statement that has not ended well may have changed a table without transactions, like those of MyISAM, where
/// nothing is taken back. Asked beside the session, in which the user may go on to ask for the server's warnings.
bool mayBeHalfDone(const MySQLConnection &connection, const QString &sql)
{
    const QList<SQLToken> statement = SQLLexer::statements(sql, DatabaseType::mysql).value(0);
    if (!maySaveChanges(sql, DatabaseType::mysql, false) || addsOneRow(statement))
        return false;
    const SQLMutationBuilder builder(DatabaseType::mysql);
    const auto literal = [&](const QString &text) { return builder.literal(DatabaseValue::text(text)); };
    QStringList places;
    for (const QString &table : tablesIn(statement))
        places << literal(table.contains('.') ? table : connection.database() + '.' + table);
    if (places.isEmpty())
        return false;
    try {
        const QString query = "SELECT 1 FROM information_schema.TABLES JOIN information_schema.ENGINES USING (ENGINE) "
                              "WHERE TRANSACTIONS = 'NO' AND CONCAT(TABLE_SCHEMA, '.', TABLE_NAME) IN (%1) LIMIT 1";
        bool hasFound = false;
        connection.runBeside(
            [&](MySQLConnection &other) { hasFound = other.execute(query.arg(places.join(", "))).rowCount > 0; });
        return hasFound;
    } catch (const DatabaseError &error) {
        logError("MySQLEngine", "Could not ask how the tables are stored: " + error.detail());
        return false;
    }
}

/// In a transaction: only a commit takes it away. It would also take ROW_COUNT() its answer from a CALL that asks for
/// that, so it is set where there is none yet.
constexpr auto markTransaction = "SAVEPOINT brindle_uncommitted", findMark = "RELEASE SAVEPOINT brindle_uncommitted";

bool takeMark(MySQLConnection &connection)
{
    try {
        connection.execute(findMark);
        connection.runQuietly(markTransaction);
        return true;
    } catch (const DatabaseError &) {
        return false;
    }
}

QueryResult runToItsEnd(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    try {
        return MySQLExecution::runStatement(connection, sql, stop);
    } catch (const DatabaseError &error) {
        if (error.kind() != DatabaseError::Kind::queryFailed || neverBegan(sql, error))
            throw;
        if (maySavePart(sql, DatabaseType::mysql, false)) {
            // The mark is looked for last: where it is gone, nothing but this would be left of the server's warnings.
            if ((!connection.hasAutocommit() || connection.isInTransaction()) && takeMark(connection))
                throw;
            throw afterSavingPart(error);
        }
        if (!mayBeHalfDone(connection, sql))
            throw;
        throw error.after("It may have changed rows of a table without transactions, which stay changed. How many is "
                          "not known.");
    }
}

/// To be asked after a failure, which can end one: a deadlock does.
bool isStillInTransaction(MySQLConnection &connection)
{
    try {
        return connection.wasInTransaction() && connection.isInTransaction();
    } catch (const DatabaseError &) {
        return false; // the connection is lost, and the server rolls back
    }
}

/// A deadlock ends the whole transaction, and the server then takes the user's COMMIT for one of nothing.
QueryResult runInTransaction(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    using enum SQLEffects::Transaction;
    const SQLEffects effects = effectsOf(SQLLexer::firstWord(sql, DatabaseType::mysql));
    // Other statements commit before they begin, and may fail then.
    const bool canLoseIt = connection.wasInTransaction() && (effects.isQuery || effects.changesRows);
    QueryResult result;
    try {
        result = runToItsEnd(connection, sql, stop);
    } catch (const DatabaseError &error) {
        if (!canLoseIt || error.kind() != DatabaseError::Kind::queryFailed || isStillInTransaction(connection))
            throw;
        connection.hasLostTransaction = true;
        throw error.after((error.carriedOut() + " The server has rolled back the whole transaction.").trimmed());
    }
    if (effects.transaction != none && std::exchange(connection.hasLostTransaction, false)
        && effects.transaction == commits) {
        throw DatabaseError::queryFailed("The transaction was not saved: a statement of it had failed, and the server "
                                         "rolled it back as a whole. Only what has run since then is saved.");
    }
    // What can begin a transaction or move its savepoints leaves no ROW_COUNT().
    if ((connection.wasInTransaction() || !connection.hasAutocommit()) && !effects.isQuery && !effects.changesData)
        connection.runQuietly(markTransaction);
    return result;
}

QueryResult runAsWritten(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    const bool isInTransaction = connection.wasInTransaction() || !connection.hasAutocommit();
    QueryResult result = reportingUnknownOutcome(
        connection, [&] { return runInTransaction(connection, sql, stop); },
        [&] { return maySaveChanges(sql, DatabaseType::mysql, isInTransaction); });
    result.warnings.count += connection.warningCount();
    if (mayChooseAccess(sql))
        connection.isReadOnly = isSetReadOnly(connection);
    return result;
}

/// The words cost a round trip, and ROW_COUNT() its answer to the user's next statement.
void describeWarnings(MySQLConnection &connection, QueryResult &latest, const std::stop_token &stop)
{
    if (!connection.hasWarnings())
        return;
    try {
        const QueryResult first = MySQLExecution::runStatement(connection, "SHOW WARNINGS LIMIT 1", stop);
        constexpr int message = 2;
        if (first.rowCount > 0) {
            const QString own = std::exchange(latest.warnings.first, first.value(0, message).description());
            latest.warnings.first += (own.isEmpty() ? "" : "; ") + own;
        }
    } catch (const DatabaseError &error) {
        logError("MySQLEngine", "Could not read a warning: " + error.detail()); // the statement has succeeded
    }
}

/// Whether a stop may have made up the answer of `sql`: these functions then give a value in place of an error. What may
/// have saved changes has an answer all the same.
bool isMadeUp(const QString &sql)
{
    static const QRegularExpression functions(R"((?i)\b(SLEEP|BENCHMARK)\b)");
    return sql.contains(functions) && !maySaveChanges(sql, DatabaseType::mysql, false);
}

bool hasEscapedQuote(QStringView sql)
{
    for (qsizetype at = 0; (at = sql.indexOf('\\', at) + 1) > 0 && at < sql.size(); ++at) {
        if (sql[at] == '\'' || sql[at] == '"')
            return true;
    }
    return false;
}

/// What has become of the transaction in which `sql` has failed.
OpenTransaction transactionAfter(MySQLConnection &connection, const QString &sql, const DatabaseError &error,
                                 MySQLExecution::AfterFailure afterFailure)
{
    using enum OpenTransaction;
    if (error.kind() == DatabaseError::Kind::connectionLost)
        return isUndone; // else it would be `outcomeUnknown`
    if (isStillInTransaction(connection)) {
        if (afterFailure == MySQLExecution::AfterFailure::staysOpen)
            return stands;
        return maySavePart(sql, DatabaseType::mysql, true) && !error.carriedOut().isEmpty() ? isUnknown : isUndone;
    }
    const QList<SQLToken> statement = SQLLexer::statements(sql, DatabaseType::mysql).value(0);
    const SQLEffects effects = effectsOf(statement, DatabaseType::mysql);
    // Where rows were only read or changed, nothing but a rollback can have ended it, as after a deadlock.
    if (effects.changesRows || effects.isQuery)
        return isUndone;
    // A change of the schema commits before it begins. Where that commit is refused, another transaction was in the way.
    const bool isTemporary
        = std::ranges::any_of(statement, [](const SQLToken &token) { return token.isWord(u"TEMPORARY"); });
    const bool commitsFirst = (effects.changesSchema && !isTemporary)
        || effects.transaction == SQLEffects::Transaction::begins || statement.first().isWord(u"TRUNCATE");
    return commitsFirst && error.sqlState() != "40001" ? stands : isUnknown;
}

}

namespace MySQLExecution {

CancelOnStop cancelling(const MySQLConnection &connection, const std::stop_token &stop)
{
    EngineQueue::throwIfCancelled(stop);
    return { stop, endingStatement(connection, connection.leaving) };
}

QueryResult runStatement(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    const CancelOnStop cancel = cancelling(connection, stop);
    QElapsedTimer timer;
    timer.start();
    QueryResult result = connection.execute(sql);
    result.executionTime = double(timer.nsecsElapsed()) / 1e9;
    result.changedRowCount = changedRowCount(connection, sql, result);
    connection.followUse(sql);
    result.database = connection.database();
    connection.keepUTF8(sql);
    if (choosesRole(sql))
        connection.roleChoice = sql;
    if (stop.stop_requested() && !result.columns.isEmpty() && isMadeUp(sql))
        throw DatabaseError::queryCancelled();
    return result;
}

QueryResult runAsTyped(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    QueryResult result = runAsWritten(connection, sql, stop);
    describeWarnings(connection, result, stop);
    return result;
}

QList<SQLStatementResult> runScript(MySQLConnection &connection, QStringView script, const std::stop_token &stop,
                                    AfterFailure afterFailure)
{
    QList<SQLStatementResult> results;
    ScriptProgress progress(DatabaseType::mysql);
    bool hasBegunTransaction = false;
    for (const QStringView statement : splitSQLStatements(script, DatabaseType::mysql)) {
        // From here on a cut may lie inside a text or a comment. The server takes the rest only if it is one statement.
        const bool isMisread = !connection.hasBackslashEscapes() && hasEscapedQuote(statement);
        const QString sql = (isMisread ? QStringView(statement.begin(), script.end()) : statement).toString();
        const bool isOpen = connection.wasInTransaction();
        try {
            results << SQLStatementResult { sql, runAsWritten(connection, sql, stop) };
        } catch (const DatabaseError &error) {
            const bool isLost = error.kind() == DatabaseError::Kind::outcomeUnknown;
            const OpenTransaction transaction = isLost ? OpenTransaction::isUnknown
                : isOpen                               ? transactionAfter(connection, sql, error, afterFailure)
                                                       : OpenTransaction::stands;
            const bool isUntold = transaction == OpenTransaction::isUnknown && !isLost && error.carriedOut().isEmpty();
            QString rest = (isUntold ? afterSavingPart(error) : error).carriedOut();
            // To begin anew would commit what was done so far.
            if (hasBegunTransaction && transaction == OpenTransaction::stands && isStillInTransaction(connection))
                rest += " The transaction is still open. Roll it back before you run the script again.";
            throw error.after((progress.carriedOut(transaction) + ' ' + rest.trimmed()).trimmed());
        }
        hasBegunTransaction |= !isOpen || beginsTransaction(sql, DatabaseType::mysql);
        progress.add(sql, results.last().result.changedRowCount, connection.wasInTransaction());
        if (isMisread)
            break;
    }
    for (qsizetype index = 0; index < results.size(); ++index)
        results[index].isUndone = progress.isUndone(index);
    if (results.isEmpty())
        throw DatabaseError::queryFailed("No SQL statement to execute");
    describeWarnings(connection, results.last().result, stop);
    return results;
}

QueryResult runOneTransaction(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    if (effectsOf(SQLLexer::firstWord(sql, DatabaseType::mysql)).transaction != SQLEffects::Transaction::begins)
        return runAsTyped(connection, sql, stop);
    return asOneResult(runScript(connection, sql, stop, AfterFailure::rollsBack));
}

}

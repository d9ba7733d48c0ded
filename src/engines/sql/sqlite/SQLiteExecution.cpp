#include "engines/sql/sqlite/SQLiteExecution.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/sqlite/SQLiteCells.h"
#include "model/engine/EngineQueue.h"
#include "model/engine/ScriptProgress.h"
#include "model/result/LastResult.h"
#include "model/sql/SQLEffects.h"
#include "model/sqlite/SQLiteConnection.h"

#include <QRegularExpression>

namespace {

void appendCell(std::string &bytes, const SQLiteStatement &row, int column)
{
    using enum SQLiteStatement::StorageClass;
    switch (row.storageClass(column)) {
    case integer: return appendTagged(bytes, DatabaseValue::integer(row.integer(column)));
    case real: return appendTagged(bytes, DatabaseValue::double_(row.real(column)));
    case text: return appendTagged(bytes, DatabaseValue::Kind::text, row.utf8(column));
    case blob: return appendTagged(bytes, DatabaseValue::Kind::data, row.blob(column));
    case null: return;
    }
}

/// SQLite itself takes NULL for "?" and ":rate", so that an UPDATE would write it. A plan needs no values.
void requireNoParameters(const SQLiteStatement &statement)
{
    const int count = sqlite3_bind_parameter_count(statement.handle());
    if (count == 0 || sqlite3_stmt_isexplain(statement.handle()))
        return;
    const char *name = sqlite3_bind_parameter_name(statement.handle(), count);
    throw SQLiteError(SQLITE_MISUSE,
                      QString("“%1” stands for a value. Write the value in its place").arg(name ? name : "?"),
                      statement.sql());
}

QueryResult readResult(SQLiteConnection &connection, SQLiteStatement &statement)
{
    requireNoParameters(statement);
    // The first step prepares the statement anew when another program has changed the table, and its columns with it.
    bool hasRow = statement.step();
    const int columnCount = statement.columnCount();
    if (columnCount == 0) {
        if (hasRow) // as with PRAGMA incremental_vacuum, which does one page at each step
            statement.run();
        return { .rowCount = connection.changes() };
    }

    QList<ColumnInfo> columns;
    for (int column = 0; column < columnCount; ++column)
        columns << ColumnInfo { statement.columnName(column), "text", column };

    const auto rows = ResultRows::create(std::vector(columnCount, sqliteCellFormat));
    std::string bytes;
    std::vector<size_t> ends(columnCount);
    for (; hasRow; hasRow = statement.step()) {
        bytes.clear();
        for (int column = 0; column < columnCount; ++column) {
            appendCell(bytes, statement, column);
            ends[column] = bytes.size();
        }
        rows->appendTaggedRow(bytes, ends);
    }
    return { .columns = std::move(columns), .rows = rows, .rowCount = rows->count() };
}

bool onlyDescribes(QStringView pragma)
{
    static const QStringList describing { "foreign_key_check", "foreign_key_list", "index_info",  "index_list",
                                          "index_xinfo",       "integrity_check",  "quick_check", "table_info",
                                          "table_list",        "table_xinfo" };
    return describing.contains(pragma, Qt::CaseInsensitive);
}

/// What makes the changes of a script one transaction. Nothing when they must not be one: inside it BEGIN, VACUUM and
/// their like fail. Worse, some settings are ignored without a word: with `foreign_keys` still on, the usual rebuild of
/// a table deletes the rows that refer to it.
std::optional<QString> beginOf(const QString &script)
{
    // A report that only fills temporary tables must not keep other programs from writing.
    QString begin = "BEGIN";
    SQLLexer lexer(script, DatabaseType::sqlite);
    for (auto statement = lexer.nextStatement(); !statement.isEmpty(); statement = lexer.nextStatement()) {
        const SQLEffects effects = effectsOf(statement, DatabaseType::sqlite);
        if (effects.transaction == SQLEffects::Transaction::begins || effects.trace != SQLEffects::Trace::none
            || statement.first().isWord(u"VACUUM"))
            return std::nullopt;
        // As in `SQLiteConnection::write`: the script may begin by reading into a temporary table.
        if (effects.changesRows)
            begin = "BEGIN IMMEDIATE";
    }
    return begin;
}

void noteStatement(ScriptProgress &progress, const SQLiteConnection &connection, const SQLiteStatement &statement)
{
    const QString sql = statement.sql();
    const SQLToken command = SQLLexer::firstWord(sql, DatabaseType::sqlite);
    const bool isChange = effectsOf(command).changesRows || (command.isWord(u"WITH") && !statement.isReadOnly());
    progress.add(sql, isChange ? std::optional(connection.changes()) : std::nullopt, connection.isInTransaction());
}

QueryResult runStatements(SQLiteConnection &connection, const QString &script, ScriptProgress &progress,
                          const std::stop_token &stop)
{
    const auto rollBack = qScopeGuard([&connection] { connection.rollBackIfOpen(); });
    const std::string text = script.toStdString();
    std::string_view rest = text;
    QueryResult result;
    const std::optional<QString> begin = beginOf(script);
    bool isOwnTransaction = false;
    int resultCount = 0;
    while (auto statement = connection.prepareNext(rest)) {
        EngineQueue::throwIfCancelled(stop);
        const bool isFirstOfSeveralChanges = begin && !connection.isInTransaction() && !statement->isReadOnly()
            && SQLiteConnection::holdsStatement(rest);
        if (isFirstOfSeveralChanges) {
            connection.execute(*begin);
            isOwnTransaction = true;
        }
        result = readResult(connection, *statement);
        resultCount += result.columns.isEmpty() ? 0 : 1;
        noteStatement(progress, connection, *statement);
        isOwnTransaction &= connection.isInTransaction();
    }
    if (isOwnTransaction)
        connection.execute("COMMIT");
    if (connection.isInTransaction())
        throw transactionWasLeftOpen();
    result.changedRowCount = progress.changedRows();
    noteHiddenResults(result, resultCount);
    return result;
}

/// Refuses what SQLite counts as reading although it creates files, holds locks or changes settings.
int allowOnlyReading(void *, int action, const char *name, const char *argument, const char *, const char *)
{
    switch (action) {
    case SQLITE_ATTACH:
    case SQLITE_DETACH:
    case SQLITE_TRANSACTION:
    case SQLITE_SAVEPOINT: return SQLITE_DENY;
    case SQLITE_PRAGMA: return !argument || onlyDescribes(QString::fromUtf8(name)) ? SQLITE_OK : SQLITE_DENY;
    default: return SQLITE_OK;
    }
}

/// A table can declare ON CONFLICT REPLACE, which deletes another row without a word, or IGNORE, which drops the change.
/// OR ABORT refuses instead. It would hold for all that triggers write too, so other tables do without it.
QString refusingConflicts(SQLiteConnection &connection, const QString &sql)
{
    auto declaringTable = connection.prepare(R"(
        SELECT 1 FROM main.sqlite_master
        WHERE type = 'table' AND sql LIKE '%CONFLICT%' AND instr(?, '"main"."' || replace(name, '"', '""') || '" ') > 0)",
                                             sql);
    static const QRegularExpression command("^(INSERT|UPDATE) ");
    return declaringTable.step() ? QString(sql).replace(command, "\\1 OR ABORT ") : sql;
}

/// A locked file or a full disk is no row's fault.
void executeForRow(SQLiteConnection &connection, const QString &sql)
{
    try {
        connection.execute(refusingConflicts(connection, sql));
    } catch (const SQLiteError &error) {
        if (error.code() != SQLITE_CONSTRAINT)
            throw;
        throw DatabaseError::queryFailed(error.message(), constraintRefusal);
    }
}

/// Null for a table that gives its rows no numbers, by which a new one is found, unless a trigger has kept it out.
std::shared_ptr<const QueryResult> readStoredRow(SQLiteConnection &connection, const QString &sql)
{
    try {
        SQLiteStatement query = connection.prepare(sql);
        return std::make_shared<const QueryResult>(readResult(connection, query));
    } catch (const SQLiteError &error) {
        if (error.code() != SQLITE_ERROR)
            throw;
        return connection.changes() > 0 ? nullptr : std::make_shared<const QueryResult>();
    }
}

}

namespace SQLiteExecution {

QueryResult runScript(SQLiteConnection &connection, const QString &script, const std::stop_token &stop)
{
    ScriptProgress progress(DatabaseType::sqlite);
    try {
        return runStatements(connection, script, progress, stop);
    } catch (const SQLiteError &error) {
        throw DatabaseError::queryFailed(error.message(), QString::number(error.code())).after(progress.carriedOut());
    } catch (const DatabaseError &error) {
        throw error.after(progress.carriedOut());
    }
}

void runTransaction(SQLiteConnection &connection, const QList<TransactionStatement> &statements,
                    const std::stop_token &stop)
{
    if (statements.isEmpty())
        return;
    const auto read = [&](const QString &sql) {
        SQLiteStatement query = connection.prepare(sql);
        return readResult(connection, query);
    };
    runInEitherOrder(statements, [&](const QList<TransactionStatement> &ordered) {
        connection.write([&] {
            checkShownCells(ordered, read);
            for (const TransactionStatement &statement : ordered) {
                runForRow(statement, [&] {
                    executeForRow(connection, statement.sql);
                    checkRowCount(statement, connection.changes(), read);
                    if (statement.storedRow)
                        statement.storedRow->answer = readStoredRow(connection, statement.storedRow->query);
                });
                EngineQueue::throwIfCancelled(stop);
            }
        });
    });
}

QueryResult runReadOnly(SQLiteConnection &connection, const QString &sql)
{
    return connection.read([&] {
        // It is asked while a statement is prepared, which is when many a PRAGMA takes effect.
        sqlite3_set_authorizer(connection.handle(), allowOnlyReading, nullptr);
        const auto allowAll = qScopeGuard([&] { sqlite3_set_authorizer(connection.handle(), nullptr, nullptr); });
        SQLiteStatement statement = connection.prepare(sql);
        return readResult(connection, statement);
    });
}

}

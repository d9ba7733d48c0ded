#include "engines/sql/postgresql/PostgreSQLEngine.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/postgresql/PostgreSQLCatalog.h"
#include "engines/sql/postgresql/PostgreSQLReadOnly.h"
#include "engines/sql/postgresql/PostgreSQLTransaction.h"
#include "model/engine/RequestOwner.h"
#include "model/sql/SQLEffects.h"
#include "model/sql/SQLLexer.h"
#include "platform/Log.h"

#include <QRegularExpression>

using namespace std::chrono_literals;
using Access = PostgreSQLTransaction::Access;
using Decoding = PostgreSQLTypes::Decoding;
using Stop = const std::stop_token &;

namespace {

/// Values travel as text, whose form these decide. And compiling a query of many lookups takes longer than running it.
/// An extension's "=" is found only on the search path: elsewhere citext keys would be compared as text, without a word.
constexpr auto settingsForCopying
    = "SET LOCAL DateStyle = ISO; SET LOCAL IntervalStyle = postgres; "
      "SET LOCAL TimeZone = 'UTC'; SET LOCAL bytea_output = hex; "
      "SET LOCAL extra_float_digits = 3; SET LOCAL lc_monetary = 'C'; SET LOCAL jit = off; "
      "SELECT pg_catalog.set_config('search_path', pg_catalog.concat_ws(', ', "
      "nullif(pg_catalog.current_setting('search_path'), ''), extnamespace::pg_catalog.regnamespace), true) "
      "FROM pg_catalog.pg_extension WHERE extname IN ('citext', 'ltree')";

/// For texts that go back to the server, as the keys of edited rows do. In another style it writes "CST" for the time of
/// Shanghai and reads it as that of Chicago, and with fewer digits two numbers look alike.
constexpr auto writesExactly = "SET LOCAL DateStyle = ISO; SET LOCAL extra_float_digits = 1";

/// Otherwise a scan of a large table begins where the latest one has stopped, such as a count that was cancelled, and
/// several workers give their rows in whatever order they find them.
constexpr auto readsAsStored = "; SET LOCAL synchronize_seqscans = off; SET LOCAL max_parallel_workers_per_gather = 0";

/// A filter could be answered from an index for the first pages and from the table for later ones. A view may need its
/// indexes.
constexpr auto readsNoIndex = "; SET LOCAL enable_indexscan = off; SET LOCAL enable_indexonlyscan = off";

auto transactionStateOf(const PostgreSQLConnection &connection)
{
    return
        [&connection](bool before) { return hasHungUp(connection.socket()) ? before : connection.isInTransaction(); };
}

void requireNoTransaction(const PostgreSQLConnection &connection)
{
    if (connection.isInTransaction())
        throw transactionIsOpen();
}

/// Leaves none open when a step fails.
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

QueryResult runAsWritten(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    logInfo("PGEngine", QString("execute: %1 characters").arg(sql.size()));
    const bool isInTransaction = connection.isInTransaction();
    const auto run = [&] {
        try {
            return connection.isInFailedTransaction() ? runInFailedTransaction(connection, sql, stop)
                                                      : connection.runScript(sql, stop).result;
        } catch (const DatabaseError &error) {
            if (neverBegan(error) || !maySavePart(sql, DatabaseType::postgresql, isInTransaction))
                throw;
            throw afterSavingPart(error);
        }
    };
    return reportingUnknownOutcome(connection, run,
                                   [&] { return maySaveChanges(sql, DatabaseType::postgresql, isInTransaction); });
}

QueryResult runQuery(PostgreSQLConnection &connection, const QString &sql, Decoding decoding, Stop stop)
{
    PostgreSQLConnection::Reply reply = connection.runStatement(sql, stop, {}, decoding);
    if (!reply.isQuery)
        throw DatabaseError::queryFailed("The statement is not a query.");
    return reply.result;
}

constexpr auto missingRight = "42501";

/// Some may add a row and not read it, and a table with rules may give none back.
bool isRefusedForItsAnswer(const DatabaseError &error)
{
    static const QStringList refusals { missingRight, "0A000" };
    return refusals.contains(error.sqlState());
}

/// Gives the number of changed rows.
qint64 runAskingForRow(PostgreSQLConnection &connection, const TransactionStatement &statement, Stop stop)
{
    const auto reply = connection.runStatement(statement.sql + ' ' + statement.storedRow->query, stop);
    statement.storedRow->answer = std::make_shared<const QueryResult>(reply.result);
    return reply.affectedRowCount;
}

qint64 runWithoutAsking(PostgreSQLConnection &connection, const TransactionStatement &statement, Stop stop)
{
    const auto reply = connection.runStatement(statement.sql, stop);
    if (reply.isQuery)
        throw DatabaseError::queryFailed("A statement that returns rows cannot be part of this transaction.");
    return reply.affectedRowCount;
}

/// Within a savepoint, which costs a slow line two more answers.
qint64 runAskingIfAllowed(PostgreSQLConnection &connection, const TransactionStatement &statement, Stop stop)
{
    QString refusal;
    try {
        PostgreSQLTransaction attempt(connection, Access::readWrite, stop);
        const qint64 changedRows = runAskingForRow(connection, statement, stop);
        attempt.commit(stop);
        return changedRows;
    } catch (const DatabaseError &error) {
        if (!isRefusedForItsAnswer(error))
            throw;
        refusal = error.sqlState();
    }
    const qint64 changedRows = runWithoutAsking(connection, statement, stop);
    // The count still tells a row that the user may not read from one that a trigger has kept out.
    statement.storedRow->answer = refusal == missingRight
        ? std::make_shared<const QueryResult>(QueryResult { .rowCount = changedRows })
        : nullptr;
    return changedRows;
}

void runTransaction(PostgreSQLConnection &connection, const QList<TransactionStatement> &statements, Stop stop)
{
    const auto run = [&](const QList<TransactionStatement> &ordered, const auto &runAsking) {
        const auto read = [&](const QString &sql) { return connection.runStatement(sql, stop).result; };
        PostgreSQLTransaction transaction(connection, Access::readWrite, stop, writesExactly);
        checkShownCells(ordered, read);
        for (const TransactionStatement &statement : ordered) {
            runForRow(statement, [&] {
                checkRowCount(statement,
                              statement.storedRow ? runAsking(connection, statement, stop)
                                                  : runWithoutAsking(connection, statement, stop),
                              read);
            });
        }
        transaction.commit(stop);
    };
    if (statements.isEmpty())
        return;
    requireNoTransaction(connection);
    runInEitherOrder(statements, [&](const QList<TransactionStatement> &ordered) {
        try {
            return run(ordered, runAskingForRow);
        } catch (const DatabaseError &error) {
            if (!isRefusedForItsAnswer(error))
                throw;
        }
        run(ordered, runAskingIfAllowed);
    });
}

/// The message quotes the line with the fault, which counts from the line of the EXPLAIN.
DatabaseError aboutExplained(const DatabaseError &error)
{
    static const QRegularExpression lineNumber(R"(\n\w+\s(\d+)\s?: )", QRegularExpression::UseUnicodePropertiesOption);
    QString detail = error.detail();
    if (const auto found = lineNumber.match(detail); found.hasMatch())
        detail.replace(found.capturedStart(1), found.capturedLength(1), QString::number(found.captured(1).toInt() - 1));
    return DatabaseError::queryFailed(detail, error.sqlState());
}

QueryPlanResult readPlan(PostgreSQLConnection &connection, const QString &sql, bool analyze, Stop stop)
{
    const QString command
        = analyze ? "EXPLAIN (ANALYZE, FORMAT JSON, VERBOSE, BUFFERS)\n" : "EXPLAIN (FORMAT JSON, VERBOSE)\n";
    const auto rows = [&] {
        try {
            return connection.runStatement(command + sql, stop).result.rows;
        } catch (const DatabaseError &error) {
            if (error.kind() == DatabaseError::Kind::queryFailed)
                throw aboutExplained(error);
            throw;
        }
    }();
    QueryPlanResult plan { .kind = QueryPlanResult::Kind::json };
    for (qsizetype row = 0; row < rows->count(); ++row)
        plan.content += fromUtf8(rows->bytes(row, 0));
    return plan;
}

QString setLimit(const QString &setting, std::chrono::milliseconds limit)
{
    // 0 would mean no limit at all.
    return QString("SET LOCAL %1 = '%2ms'").arg(setting).arg(std::max(limit, 1ms).count());
}

/// The statement runs, and what it changes stays.
QueryPlanResult readPlanOfRun(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    PostgreSQLTransaction transaction(connection, Access::readWrite, stop);
    const QueryPlanResult plan = readPlan(connection, sql, true, stop);
    transaction.commit(stop);
    return plan;
}

template <typename Run> auto withShortLockWaits(PostgreSQLConnection &connection, Stop stop, Run run)
{
    connection.runScript(QString("SET lock_timeout = '%1s'").arg(agentsLockWait.count()), stop);
    try {
        return run();
    } catch (const DatabaseError &error) {
        if (error.sqlState() != lockNotAvailable)
            throw;
        throw lockIsHeld(error);
    }
}

QueryResult runWholeText(PostgreSQLConnection &connection, const QString &sql, Stop stop)
{
    const auto rollBack = [&] {
        connection.runQuietly("ROLLBACK");
        return true;
    };
    const auto run = [&] { return runAsWritten(connection, sql, stop); };
    return runWhole([&] { return connection.isInTransaction(); }, rollBack,
                    [&] { return withShortLockWaits(connection, stop, run); });
}

/// Unlike a query, SHOW takes no snapshot for the user's transaction. A cancel would fail that, so there is no stop.
QString settingOf(PostgreSQLConnection &connection, const QString &name)
{
    return fromUtf8(connection.runStatement("SHOW " + name, {}).result.rows->bytes(0, 0));
}

/// Tables are found by the search path, and the rest decides what may be done to them.
void takeOverSettings(PostgreSQLConnection &connection, PostgreSQLConnection &from, Stop stop)
{
    QStringList values, calls;
    for (const QString name : { "session_authorization", "role", "search_path", "default_transaction_read_only" }) {
        values << settingOf(from, name);
        calls << QString("pg_catalog.set_config('%1', $%2, false)").arg(name).arg(values.size());
    }
    connection.runStatement("SELECT " + calls.join(", "), stop, values);
}

/// Its first query decides what the whole transaction sees, and each can make its COMMIT fail.
bool remembersReading(PostgreSQLConnection &connection)
{
    return connection.isInTransaction() && !settingOf(connection, "transaction_isolation").startsWith("read ");
}

}

PostgreSQLEngine::PostgreSQLEngine(Connection connection, std::optional<QString> password,
                                   std::optional<QString> certificateHost)
    : m_login { std::move(connection), std::move(password), std::move(certificateHost) }
{
}

template <typename Work> auto PostgreSQLEngine::dispatchOnQueue(std::stop_token stop, Work work)
{
    return m_queue.run(std::move(stop), [this, work = std::move(work)](Stop stop) {
        if (!m_connection)
            throw DatabaseError::notConnected();
        return work(*m_connection, stop);
    });
}

template <typename Run> auto PostgreSQLEngine::besideSession(PostgreSQLConnection &session, Stop stop, Run run)
{
    PostgreSQLConnection connection(m_login.open(stop));
    connection.leaving = &m_leaving;
    takeOverSettings(connection, session, stop);
    return run(connection, stop);
}

template <typename Run> auto PostgreSQLEngine::runBeside(std::stop_token stop, Run run)
{
    return dispatchOnQueue(stop, [this, run](PostgreSQLConnection &session, Stop stop) {
        requireNoTransaction(session);
        return besideSession(session, stop, run);
    });
}

template <typename Read> auto PostgreSQLEngine::runReadOnly(std::stop_token stop, Read read)
{
    const auto run = [read](PostgreSQLConnection &connection, Stop stop) {
        const PostgreSQLTransaction transaction(connection, Access::readOnly, stop);
        return read(connection, stop);
    };
    const bool isForAgent = requestOwner == RequestOwner::agent;
    return dispatchOnQueue(stop, [=, this](PostgreSQLConnection &session, Stop stop) {
        return isForAgent && remembersReading(session) ? besideSession(session, stop, run) : run(session, stop);
    });
}

QFuture<void> PostgreSQLEngine::connect(std::stop_token stop)
{
    return m_queue.run(std::move(stop), [this](Stop stop) {
        const Connection &target = m_login.connection;
        logInfo("PGEngine",
                QString("Connecting host=%1 port=%2 ssl=%3 user=%4")
                    .arg(target.host, QString::number(target.port), rawValue(target.sslMode), target.user));
        m_connection.reset();
        m_leaving.reset();
        m_connection.emplace(m_login.open(stop)).leaving = &m_leaving;
        noteSession(m_connection->socket(), m_connection->processNumber());
        logInfo("PGEngine", "Connected and ready");
    });
}

QFuture<void> PostgreSQLEngine::disconnect()
{
    m_leaving.begin();
    m_queue.stopAll();
    return m_queue.run({}, [this](Stop) { m_connection.reset(); });
}

QFuture<void> PostgreSQLEngine::checkConnection()
{
    return dispatchOnQueue({}, [](PostgreSQLConnection &connection, Stop) { throwIfHungUp(connection.socket()); });
}

QFuture<SchemaInfo> PostgreSQLEngine::fetchSchema(std::stop_token stop)
{
    return dispatchOnQueue(stop, [](PostgreSQLConnection &connection, Stop stop) {
        return PostgreSQLCatalog(connection, stop).readSchema();
    });
}

QFuture<QueryResult> PostgreSQLEngine::execute(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [this, sql](PostgreSQLConnection &connection, Stop stop) {
        const auto noting = noteTransactionAfterwards(transactionStateOf(connection));
        return runAsWritten(connection, sql, stop);
    });
}

QFuture<QList<SQLStatementResult>> PostgreSQLEngine::executeStatements(QString script, std::stop_token stop)
{
    return dispatchOnQueue(stop, [this, script](PostgreSQLConnection &connection, Stop stop) {
        const auto noting = noteTransactionAfterwards(transactionStateOf(connection));
        return QList<SQLStatementResult> { { script, runAsWritten(connection, script, stop) } };
    });
}

QFuture<void> PostgreSQLEngine::executeTransaction(QList<TransactionStatement> statements, std::stop_token stop)
{
    return dispatchOnQueue(stop, [statements](PostgreSQLConnection &connection, Stop stop) {
        runTransaction(connection, statements, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::queryApart(const QString &settings, const QString &sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [settings, sql](PostgreSQLConnection &connection, Stop stop) {
        const PostgreSQLTransaction transaction(connection, Access::readOnly, stop, writesExactly + settings);
        return runQuery(connection, sql, Decoding::forDisplay, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeOwnQuery(QString sql, std::stop_token stop)
{
    return queryApart({}, sql, stop);
}

PageAnswers PostgreSQLEngine::executePage(PageQuery query, std::stop_token stop)
{
    const QString settings = !query.inStoredOrderOf
        ? ""
        : readsAsStored + QString(query.inStoredOrderOf == SchemaTableKind::view ? "" : readsNoIndex);
    return { queryApart(settings, query.sql, stop) };
}

QFuture<QueryPlanResult> PostgreSQLEngine::explain(QString sql, bool analyze, std::stop_token stop)
{
    if (analyze) {
        return dispatchOnQueue(
            stop, [sql](PostgreSQLConnection &connection, Stop stop) { return readPlanOfRun(connection, sql, stop); });
    }
    // Even planning calls functions, and they may write.
    return runReadOnly(
        stop, [sql](PostgreSQLConnection &connection, Stop stop) { return readPlan(connection, sql, false, stop); });
}

QFuture<QueryResult> PostgreSQLEngine::executeWhole(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(
        stop, [sql](PostgreSQLConnection &connection, Stop stop) { return runWholeText(connection, sql, stop); });
}

QFuture<QueryResult> PostgreSQLEngine::executeBeside(QString sql, std::stop_token stop)
{
    return runBeside(
        stop, [sql](PostgreSQLConnection &connection, Stop stop) { return runWholeText(connection, sql, stop); });
}

QFuture<QueryPlanResult> PostgreSQLEngine::explainBeside(QString sql, std::stop_token stop)
{
    return runBeside(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        return withShortLockWaits(connection, stop, [&] { return readPlanOfRun(connection, sql, stop); });
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeReadOnly(QString sql, std::stop_token stop)
{
    return runReadOnly(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        requireBoundByReadOnly(connection, sql, stop);
        return runQuery(connection, sql, Decoding::forDisplay, stop);
    });
}

QFuture<QueryPlanResult> PostgreSQLEngine::explainReadOnly(QString sql, bool analyze, std::stop_token stop)
{
    return runReadOnly(stop, [sql, analyze](PostgreSQLConnection &connection, Stop stop) {
        requireBoundByReadOnly(connection, sql, stop);
        return readPlan(connection, sql, analyze, stop);
    });
}

QFuture<SchemaInfo> PostgreSQLEngine::fetchRoutines(SchemaInfo schema, std::stop_token stop)
{
    return dispatchOnQueue(stop, [schema](PostgreSQLConnection &connection, Stop stop) {
        return PostgreSQLCatalog(connection, stop).readRoutines(schema);
    });
}

QFuture<QString> PostgreSQLEngine::fetchRoutineSource(RoutineRef routine, std::stop_token stop)
{
    return dispatchOnQueue(stop, [routine](PostgreSQLConnection &connection, Stop stop) {
        return PostgreSQLCatalog(connection, stop).readRoutineSource(routine);
    });
}

QFuture<void> PostgreSQLEngine::beginReadOnlySnapshot(std::chrono::milliseconds statementTimeout,
                                                      std::chrono::milliseconds lockTimeout, std::stop_token stop)
{
    // The statement's limit comes last, so that it cannot hit the settings themselves.
    const QStringList steps { "BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY", settingsForCopying,
                              setLimit("lock_timeout", lockTimeout), setLimit("statement_timeout", statementTimeout) };
    return dispatchOnQueue(
        stop, [steps](PostgreSQLConnection &connection, Stop stop) { openTransaction(connection, steps, stop); });
}

QFuture<void> PostgreSQLEngine::begin(std::stop_token stop)
{
    return dispatchOnQueue(stop, [](PostgreSQLConnection &connection, Stop stop) {
        openTransaction(connection, { "BEGIN", settingsForCopying }, stop);
    });
}

QFuture<void> PostgreSQLEngine::commit(std::stop_token stop)
{
    return dispatchOnQueue(
        stop, [](PostgreSQLConnection &connection, Stop stop) { runAsWritten(connection, "COMMIT", stop); });
}

QFuture<void> PostgreSQLEngine::rollback()
{
    return m_queue.run({}, [this](Stop) {
        if (m_connection && m_connection->isInTransaction())
            m_connection->runQuietly("ROLLBACK");
    });
}

QFuture<void> PostgreSQLEngine::executeCommand(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop,
                           [sql](PostgreSQLConnection &connection, Stop stop) { connection.runScript(sql, stop); });
}

QFuture<QueryResult> PostgreSQLEngine::queryPreservingNumerics(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        return runQuery(connection, sql, Decoding::forCopying, stop);
    });
}

QFuture<QueryResult> PostgreSQLEngine::executeReadOnlyPreservingNumerics(QString sql, std::stop_token stop)
{
    return dispatchOnQueue(stop, [sql](PostgreSQLConnection &connection, Stop stop) {
        const PostgreSQLTransaction transaction(connection, Access::readOnly, stop);
        connection.runScript(settingsForCopying, stop);
        return runQuery(connection, sql, Decoding::forCopying, stop);
    });
}

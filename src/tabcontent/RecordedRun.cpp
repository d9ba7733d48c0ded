#include "tabcontent/RecordedRun.h"

#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "model/sql/ReadOnlySQLQuery.h"
#include "model/sql/SQLSecrets.h"
#include "model/store/HistoryStore.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/UUID.h"

double RunOutcome::totalTime() const
{
    double total = 0;
    for (const SQLStatementResult &statement : results)
        total += statement.result.executionTime;
    return total;
}

static QCoro::Task<> record(HistoryEntry entry, DatabaseType dialect)
{
    // Without quotes, so that no server takes it for the password.
    const QString typed = std::exchange(entry.sql, withoutSecrets(entry.sql, dialect, "<password>"));
    if (entry.errorMessage && entry.sql != typed)
        entry.errorMessage = withoutExcerpts(*entry.errorMessage);
    entry.executedAt = currentTimestamp();
    try {
        co_await asTask(HistoryStore::shared().add(entry));
        notifications().post(brindleHistoryChanged);
    } catch (const std::exception &error) {
        logError("History", errorMessage(error));
        const QString reason = errorMessage(error).section(" - while executing", 0, 0);
        notifications().post(brindleHistorySaveFailed, "Could not write history.db: " + reason);
    }
}

static void recordFailure(HistoryEntry entry, DatabaseType dialect, const std::exception &error)
{
    entry.status = isCancellation(error) ? HistoryEntry::Status::cancelled : HistoryEntry::Status::error;
    entry.errorMessage = errorMessage(error);
    launch(record(entry, dialect));
}

static HistoryEntry entryFor(const Connection &connection, const QString &sql)
{
    return { .sql = sql, .connectionId = uuidText(connection.id), .databaseName = connection.database };
}

/// USE may have led the session to another than that of its connection.
static void noteDatabase(HistoryEntry &entry, const QString &sessionsOwn)
{
    if (!sessionsOwn.isEmpty())
        entry.databaseName = sessionsOwn;
}

RecordedRun::RecordedRun(const Connection &connection, const QString &sql)
    : entry(entryFor(connection, sql)),
      dialect(connection.type),
      limit(settings().storedValue(UserSettings::queryRowLimit)),
      limitedSQL(limit ? ReadOnlySQLQuery::withRowLimit(sql, *limit, connection.type) : std::nullopt)
{
}

RunOutcome RecordedRun::outcomeOf(const QList<SQLStatementResult> &results) const
{
    RunOutcome outcome { results };
    outcome.reachedRowLimit = limitedSQL && outcome.totalRows().returned >= *limit;
    return outcome;
}

static QCoro::Task<> recordEnd(RecordedRun run, QFuture<QList<SQLStatementResult>> answer)
{
    try {
        const RunOutcome outcome = run.outcomeOf(co_await asTask(answer));
        run.entry.durationMs = qint64(outcome.totalTime() * 1000);
        run.entry.rowsAffected = outcome.totalRows().affected();
        noteDatabase(run.entry, outcome.results.last().result.database);
        if (const QString warnings = outcome.totalRows().warnings.text(); !warnings.isEmpty())
            run.entry.errorMessage = warnings;
        launch(record(run.entry, run.dialect));
    } catch (const std::exception &error) {
        recordFailure(run.entry, run.dialect, error);
    }
}

QFuture<QList<SQLStatementResult>> RecordedRun::start(SQLDatabaseEngine &engine, std::stop_token stop) const
{
    RecordedRun run = *this;
    noteDatabase(run.entry, engine.database());
    auto answer = engine.executeStatements(limitedSQL.value_or(entry.sql), stop);
    launch(recordEnd(run, answer));
    return answer;
}

static QCoro::Task<> recordPlan(HistoryEntry entry, DatabaseType dialect, QFuture<QueryPlanResult> plan)
{
    try {
        co_await asTask(plan);
    } catch (const std::exception &error) {
        recordFailure(entry, dialect, error);
    }
}

static QCoro::Task<> recordAnswer(HistoryEntry entry, DatabaseType dialect, QFuture<QueryResult> answer)
{
    try {
        const QueryResult result = co_await asTask(answer);
        entry.durationMs = qint64(result.executionTime * 1000);
        entry.rowsAffected = result.rows->count();
        noteDatabase(entry, result.database);
        launch(record(entry, dialect));
    } catch (const std::exception &error) {
        recordFailure(entry, dialect, error);
    }
}

QCoro::Task<RunReport<QueryResult>> runReadOnlyAndRecord(UserRun &run, std::shared_ptr<SQLDatabaseEngine> engine,
                                                         Connection connection, QString sql, qint64 limit)
{
    const QString query = ReadOnlySQLQuery::prepare(sql, limit, connection.type);
    HistoryEntry entry = entryFor(connection, query);
    noteDatabase(entry, engine->database());
    const auto plan = [=](SQLDatabaseEngine &engine, std::stop_token stop) {
        const auto answer = engine.explainReadOnly(query, false, stop);
        launch(recordPlan(entry, connection.type, answer));
        return answer;
    };
    const auto read = [=](SQLDatabaseEngine &engine, std::stop_token stop) {
        const auto answer = engine.executeReadOnly(query, stop);
        launch(recordAnswer(entry, connection.type, answer));
        return answer;
    };
    const RunReport<> planned = co_await run.run(engine, {}, plan);
    if (planned.end != RunEnd::done)
        co_return RunReport<QueryResult> { planned };
    co_return co_await run.run(engine, { query }, read);
}

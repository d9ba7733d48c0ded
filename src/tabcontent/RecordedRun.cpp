#include "tabcontent/RecordedRun.h"

#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "model/sql/ReadOnlySQLQuery.h"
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

static QCoro::Task<> record(HistoryEntry entry)
{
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

static void recordFailure(HistoryEntry entry, const std::exception &error)
{
    entry.status = isCancellation(error) ? HistoryEntry::Status::cancelled : HistoryEntry::Status::error;
    entry.errorMessage = errorMessage(error);
    launch(record(entry));
}

QCoro::Task<RunOutcome> runAndRecord(std::shared_ptr<SQLDatabaseEngine> engine, Connection connection, QString sql,
                                     std::stop_token stop)
{
    const auto limit = settings().storedValue(UserSettings::queryRowLimit);
    const auto limitedSQL = limit ? ReadOnlySQLQuery::withRowLimit(sql, *limit, connection.type) : std::nullopt;
    HistoryEntry entry { .sql = sql, .connectionId = uuidText(connection.id), .databaseName = connection.database };
    try {
        RunOutcome outcome { co_await asTask(engine->executeStatements(limitedSQL.value_or(sql), stop)) };
        outcome.reachedRowLimit = limitedSQL && outcome.totalRows().returned >= *limit;
        entry.durationMs = qint64(outcome.totalTime() * 1000);
        entry.rowsAffected = outcome.totalRows().affected();
        if (const QString warnings = outcome.totalRows().warnings.text(); !warnings.isEmpty())
            entry.errorMessage = warnings;
        launch(record(entry));
        co_return outcome;
    } catch (const std::exception &error) {
        recordFailure(entry, error);
        throw;
    }
}

QCoro::Task<QueryResult> runReadOnlyAndRecord(std::shared_ptr<SQLDatabaseEngine> engine, Connection connection,
                                              QString sql, qint64 limit, std::stop_token stop)
{
    const QString query = ReadOnlySQLQuery::prepare(sql, limit, connection.type);
    HistoryEntry entry { .sql = query, .connectionId = uuidText(connection.id), .databaseName = connection.database };
    try {
        co_await asTask(engine->explainReadOnly(query, false, stop));
        const QueryResult result = co_await asTask(engine->executeReadOnly(query, stop));
        entry.durationMs = qint64(result.executionTime * 1000);
        entry.rowsAffected = result.rows->count();
        launch(record(entry));
        co_return result;
    } catch (const std::exception &error) {
        recordFailure(entry, error);
        throw;
    }
}

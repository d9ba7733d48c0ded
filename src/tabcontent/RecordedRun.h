#pragma once

#include "model/connection/Connection.h"
#include "model/engine/UserRun.h"
#include "model/store/HistoryEntry.h"

struct RunOutcome {
    QList<SQLStatementResult> results;
    /// There may be more rows than the user's row limit has let through.
    bool reachedRowLimit = false;

    RowCounts totalRows() const { return totalCounts(results); }
    /// In seconds.
    double totalTime() const;
};

/// Runs the user's text under the user's row limit. However it ends, and whether or not anybody still waits for it, the
/// history gets its entry.
struct RecordedRun {
    RecordedRun(const Connection &connection, const QString &sql);

    QFuture<QList<SQLStatementResult>> start(SQLDatabaseEngine &engine, std::stop_token stop) const;
    RunOutcome outcomeOf(const QList<SQLStatementResult> &results) const;

    HistoryEntry entry;
    DatabaseType dialect;
    std::optional<qint64> limit;
    /// With the limit, where that can be added.
    std::optional<QString> limitedSQL;
};

/// The same for a text that nobody has checked: only one query that reads, and that the database can plan, gets to
/// run, and gives at most `limit` rows. A text that is no such query leaves no entry: ReadOnlySQLQueryError.
QCoro::Task<RunReport<QueryResult>> runReadOnlyAndRecord(UserRun &run, std::shared_ptr<SQLDatabaseEngine> engine,
                                                         Connection connection, QString sql, qint64 limit);

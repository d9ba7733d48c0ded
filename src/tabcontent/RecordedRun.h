#pragma once

#include "model/connection/Connection.h"
#include "model/engine/DatabaseEngine.h"

#include <QCoroTask>

struct RunOutcome {
    QList<SQLStatementResult> results;
    /// There may be more rows than the user's row limit has let through.
    bool reachedRowLimit = false;

    RowCounts totalRows() const { return totalCounts(results); }
    /// In seconds.
    double totalTime() const;
};

/// Runs the user's text under the user's row limit, and rethrows a failure. However it ends, and whether or not
/// anybody still waits for it, the history gets its entry.
QCoro::Task<RunOutcome> runAndRecord(std::shared_ptr<SQLDatabaseEngine> engine, Connection connection, QString sql,
                                     std::stop_token stop);

/// The same for a text that nobody has checked: only one query that reads, and that the database can plan, gets to
/// run, and gives at most `limit` rows. A text that is no such query leaves no entry.
QCoro::Task<QueryResult> runReadOnlyAndRecord(std::shared_ptr<SQLDatabaseEngine> engine, Connection connection,
                                              QString sql, qint64 limit, std::stop_token stop);

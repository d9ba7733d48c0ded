#pragma once

#include "model/engine/UserRun.h"
#include "support/SQLTestDatabase.h"

/// What the window does with a query that the assistant proposes.
inline QCoro::Task<RunReport<QueryResult>> readIn(UserRun &run, const SQLTestDatabase &database, const QString &sql)
{
    return run.run(database.engine, { sql }, [sql](SQLDatabaseEngine &engine, std::stop_token stop) {
        return engine.executeReadOnly(sql, stop);
    });
}

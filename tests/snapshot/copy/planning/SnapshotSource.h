#pragma once

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/SnapshotSchema.h"
#include "snapshot/copy/planning/LocalSnapshotPlanner.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

/// The row of a table of "public" with this id.
inline SnapshotRoot rowOf(const QString &table, qint64 id = 1)
{
    return { { "public", table }, { { "id", DatabaseValue::integer(id) } } };
}

/// With batches so small that a few rows need several.
inline LocalSnapshotPlanner plannerFor(const TestDatabase &source, SnapshotPlanningLimits limits = {})
{
    const auto engine = PostgreSQLServer::connectedEngine(source);
    return { SchemaRelationshipGraph(wait(fetchSnapshotSchema(engine))), { .engine = engine, .batchSize = 2 }, limits };
}

/// Whether a session of this database waits for a lock.
inline bool waitsForLock(const TestDatabase &database)
{
    return PostgreSQLServer::query(database,
                                   "SELECT count(*) FROM pg_stat_activity "
                                   "WHERE datname = current_database() AND wait_event_type = 'Lock'")
        != "0";
}

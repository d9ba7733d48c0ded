#pragma once

#include "snapshot/copy/planning/LocalSnapshotClosureBuilder.h"

class PostgreSQLEngine;

/// The sessions with which a snapshot reads. Both are its own.
struct SnapshotReader {
    std::shared_ptr<PostgreSQLEngine> engine;
    /// For GivingWay.
    std::shared_ptr<PostgreSQLEngine> watcher;
    int batchSize = SnapshotRowSource::defaultBatchSize;

    /// Finds the rows in one state of the database, without burdening it or holding others up for long. Blocks.
    SnapshotSelection select(const SchemaRelationshipGraph &graph, const SnapshotPlanningLimits &limits,
                             const QList<SnapshotRoot> &roots, const SnapshotRelationshipPolicies &policies,
                             const std::stop_token &stop) const;
};

#pragma once

#include "snapshot/copy/planning/SnapshotReader.h"

#include <QFuture>

/// Turns the row that the user picked into a plan. It only reads.
struct LocalSnapshotPlanner {
    SchemaRelationshipGraph graph;
    SnapshotReader reader;
    SnapshotPlanningLimits limits;

    /// Works on a thread of its own, with a copy of this planner. Passing the row budget is a warning, not a failure.
    QFuture<LocalSnapshotPlan> plan(QList<SnapshotRoot> roots, SnapshotRelationshipPolicies policies = {},
                                    std::stop_token stop = {}) const;
};

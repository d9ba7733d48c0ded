#pragma once

#include "snapshot/copy/planning/LocalSnapshotPlan.h"
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/planning/SnapshotRowSource.h"

struct SnapshotSelection {
    /// Only tables with rows, and each row once.
    SnapshotRowsByTable rows;
    /// Sorted.
    QList<SnapshotPlanWarning> warnings;
};

/// Finds what belongs to the roots, which is their children and the children of those, and all that these rows need:
/// their parents. So an order brings its customer, but not that customer's other orders.
struct LocalSnapshotClosureBuilder {
    const SchemaRelationshipGraph &graph;
    const SnapshotRowSource &source;
    SnapshotPlanningLimits limits;

    /// Blocks. The same data gives the same rows, unless the row budget is passed.
    SnapshotSelection build(const QList<SnapshotRoot> &roots, const SnapshotRelationshipPolicies &policies,
                            const std::stop_token &stop) const;
};

/// Sorted.
QList<SnapshotTablePlan> snapshotTablePlans(const SnapshotRowsByTable &rows);

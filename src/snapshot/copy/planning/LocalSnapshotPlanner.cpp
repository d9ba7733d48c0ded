#include "snapshot/copy/planning/LocalSnapshotPlanner.h"

#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/writing/InsertionOrder.h"

QFuture<LocalSnapshotPlan> LocalSnapshotPlanner::plan(QList<SnapshotRoot> roots, SnapshotRelationshipPolicies policies,
                                                      std::stop_token stop) const
{
    return runOnOwnQueue(
        [*this, roots, policies, stop] {
            // Counting rows takes no more than their keys, and the source may be far away.
            const auto [rows, warnings] = reader.select(graph.keepingKeyColumns(), limits, roots, policies, stop);
            if (rows.isEmpty())
                throw LocalSnapshotPlanningError::rootRowNotFound();
            insertionOrder(graph, rows); // better refused now than after the review
            return LocalSnapshotPlan {
                .roots = roots,
                .tables = snapshotTablePlans(rows),
                .relationshipPolicies = policies,
                .warnings = warnings,
            };
        },
        RequestOwner::user);
}

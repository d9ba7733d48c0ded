#pragma once

#include "inspectors/json/JSONExtendedRenderer.h"
#include "model/DatabaseType.h"
#include "model/engine/QueryPlan.h"

// What the plan view says about a plan.

/// Nothing for a text plan, and for JSON that the engine's reader does not know.
std::optional<QueryPlanNode> parsePlan(const QueryPlanResult &plan, DatabaseType databaseType);

/// "Index Scan on orders o using orders_pkey"
QString planNodeTitle(const QueryPlanNode &node);

/// The one that took most time by itself, without those below it. Null where the times do not tell.
const QueryPlanNode *costliestStep(const QueryPlanNode &root);

/// A column of figures beside the tree. `text` is empty for a node without that figure.
struct PlanColumn {
    QString title;
    QString (*text)(const QueryPlanNode &node);
};
/// The cost comes first.
const QList<PlanColumn> &planColumns();

/// Every field that the node has, one on each line.
JSONRenderedDocument planNodeDetails(const QueryPlanNode &node);

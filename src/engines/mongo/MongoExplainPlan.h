#pragma once

#include "model/engine/QueryPlan.h"

/// The tree in the reply to an `explain`, given as Extended JSON: a query's plan, a pipeline, or the plans of shards.
/// Nothing for a reply of any other shape.
std::optional<QueryPlanNode> parseMongoExplainPlan(const QString &reply);

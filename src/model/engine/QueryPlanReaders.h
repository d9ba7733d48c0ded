#pragma once

#include "model/engine/QueryPlan.h"

// Both give nothing for what they cannot read, and leave a field unset when its value is of another kind.

/// Reads the output of EXPLAIN (FORMAT JSON).
std::optional<QueryPlanNode> parsePostgreSQLPlan(const QString &json);

/// Reads the output of EXPLAIN FORMAT=JSON, and of MariaDB's ANALYZE FORMAT=JSON.
std::optional<QueryPlanNode> parseMySQLPlan(const QString &json);

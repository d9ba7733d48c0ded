#pragma once

#include "model/SchemaInfo.h"
#include "model/result/DatabaseValue.h"

/// Whether a server that holds `stored` has kept what was typed. Each writes numbers and dates in its own way; of types
/// such as JSON and intervals, which it may write anew altogether, this never doubts it.
bool isStoredAs(const DatabaseValue &stored, const DatabaseValue &typed, const ColumnDefinition &column);

/// Whether the column's default is this very value. No expression is worked out.
bool isDefault(const DatabaseValue &value, const ColumnDefinition &column);

#pragma once

#include "model/SchemaInfo.h"
#include "model/result/ColumnFormat.h"

/// Whether a server that holds `stored` has kept what was typed. Each writes many values in its own way, so this is false
/// only for one that is not known to be the same. `format` is that of the column as read.
bool isStoredAs(const DatabaseValue &stored, const DatabaseValue &typed, const ColumnDefinition &column,
                const ColumnFormat &format);

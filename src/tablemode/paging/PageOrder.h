#pragma once

#include "grid/sorting/ColumnSort.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// " ORDER BY …", which leaves no two rows tied: they would come in another order for each page, so that some show twice
/// and others never. Empty for rows that have neither a sort nor a key.
QString pageOrder(const TableInfo &table, const QList<ColumnSort> &sorts, DatabaseType type);

#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// A table's columns, keys and indexes in SQL that its server runs. It is made from the description alone, which knows
/// no checks, partitions, triggers or table options. Of a view it only lists the columns.
QString ddlText(const TableInfo &table, DatabaseType type);

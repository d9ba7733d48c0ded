#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"
#include "tablemode/filter/FilterSet.h"

/// "WHERE …" for the rows that pass both the applied conditions and `extraCondition`; empty when all rows do.
/// `extraCondition` is SQL that the program wrote, and goes in as it is. A `between` without two bounds is left out.
QString combinedWhereClause(const FilterSet &filters, const QString &extraCondition, const TableInfo &table,
                            DatabaseType type);

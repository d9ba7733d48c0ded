#pragma once

#include "model/editing/SQLMutationBuilder.h"
#include "tablemode/filter/FilterSet.h"

/// "WHERE …" for the rows that pass both the applied conditions and the initial filter; empty when all rows do.
/// A `between` without two bounds is left out.
QString combinedWhereClause(const FilterSet &filters, const TableInfo &table, DatabaseType type);

/// For the rows that hold what was typed into their cells, without WHERE.
QString holdsValues(const QList<ColumnValue> &values, const TableInfo &table, DatabaseType type);

/// Where the server would silently look for another value than the one that was typed.
std::optional<QString> whyNotFilterable(const FilterSet &filters, const TableInfo &table, DatabaseType type);

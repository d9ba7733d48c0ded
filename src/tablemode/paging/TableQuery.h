#pragma once

#include "grid/sorting/ColumnSort.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"
#include "tablemode/filter/FilterSet.h"
#include "tablemode/paging/PaginationState.h"

/// Which rows of a table the user wants to see, and in which order.
struct TableQuery {
    TableInfo table;
    DatabaseType databaseType = DatabaseType::postgresql;
    FilterSet filters;
    QList<ColumnSort> sorts;

    QString whereClause() const;
    QString pageSQL(const PaginationState &pagination) const;
    QString countSQL() const;
};

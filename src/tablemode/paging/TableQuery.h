#pragma once

#include "grid/sorting/ColumnSort.h"
#include "model/engine/DatabaseEngine.h"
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
    /// Runs `pageSQL`.
    QFuture<QueryResult> fetchPage(SQLDatabaseEngine &engine, const PaginationState &pagination,
                                   std::stop_token stop = {}) const;
    QString countSQL() const;
};

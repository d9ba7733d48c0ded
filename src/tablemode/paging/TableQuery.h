#pragma once

#include "grid/sorting/ColumnSort.h"
#include "model/engine/DatabaseEngine.h"
#include "tablemode/filter/FilterSet.h"
#include "tablemode/paging/PaginationState.h"

#include <QCoroTask>

/// Which rows of a table the user wants to see, and in which order.
struct TableQuery {
    TableInfo table;
    DatabaseType databaseType = DatabaseType::postgresql;
    FilterSet filters;
    QList<ColumnSort> sorts;
    /// Until the server refuses them.
    bool hasRowAddresses = true;

    QString whereClause() const;
    /// "FROM …", with the WHERE.
    QString fromClause() const;
    QString pageSQL(const PaginationState &pagination) const;
    /// The rows of `pageSQL`.
    QCoro::Task<QueryResult> fetchPage(SQLDatabaseEngine &engine, const PaginationState &pagination,
                                       std::stop_token stop = {}) const;
    QString countSQL() const;
    /// Whether the same page can be fetched in another way now.
    bool learnFromRefusal(const DatabaseError &error);
};

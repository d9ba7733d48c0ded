#pragma once

#include "grid/sorting/ColumnSort.h"
#include "model/engine/DatabaseEngine.h"
#include "tablemode/filter/FilterSet.h"
#include "tablemode/paging/PagePosition.h"

#include <QCoroTask>

struct FetchedPage {
    QueryResult rows;
    /// As in PageAnswers.
    QFuture<QueryResult> count;
};

/// Which rows of a table the user wants to see, and in which order.
struct TableQuery {
    TableInfo table;
    DatabaseType databaseType = DatabaseType::postgresql;
    FilterSet filters;
    QList<ColumnSort> sorts;
    /// Until the server refuses them.
    bool hasRowAddresses = true;
    /// See `PageReach`. Until the server refuses one: it may try the condition on rows that a view's own keep out.
    bool isReadInParts = true;

    QString whereClause() const;
    /// "FROM …", with the WHERE.
    QString fromClause() const;
    QString pageSQL(const PaginationState &pagination) const;
    QString countSQL() const;
    /// The rows of `pageSQL`, and on request the answer to `countSQL`.
    QCoro::Task<FetchedPage> fetchPage(SQLDatabaseEngine &engine, const PagePosition &position,
                                       std::stop_token stop = {}, bool isToBeCounted = false) const;
    /// Whether the same page can be fetched in another way now.
    bool learnFromRefusal(const DatabaseError &error);
};

#include "tablemode/paging/TableQuery.h"

#include "model/editing/SQLMutationBuilder.h"
#include "tablemode/filter/FilterSQL.h"
#include "tablemode/paging/PageOrder.h"

static QString fromClause(const TableQuery &query)
{
    const QString where = query.whereClause();
    return "FROM " + SQLMutationBuilder(query.databaseType).qualifiedTableName(query.table.schema, query.table.name)
        + (where.isEmpty() ? "" : ' ' + where);
}

QString TableQuery::whereClause() const { return combinedWhereClause(filters, table, databaseType); }

QString TableQuery::pageSQL(const PaginationState &pagination) const
{
    return "SELECT * " + fromClause(*this) + pageOrder(table, sorts, databaseType)
        + QString(" LIMIT %1 OFFSET %2").arg(pagination.pageSize).arg(pagination.offset());
}

QFuture<QueryResult> TableQuery::fetchPage(SQLDatabaseEngine &engine, const PaginationState &pagination,
                                           std::stop_token stop) const
{
    const bool isUnsorted = pageOrder(table, sorts, databaseType).isEmpty();
    return isUnsorted ? engine.executeInStoredOrder(pageSQL(pagination), table.kind, std::move(stop))
                      : engine.executeOwnQuery(pageSQL(pagination), std::move(stop));
}

QString TableQuery::countSQL() const { return "SELECT COUNT(*) " + fromClause(*this); }

#include "tablemode/paging/TableQuery.h"

#include "model/editing/SQLMutationBuilder.h"
#include "tablemode/filter/FilterSQL.h"

namespace {

QStringList orderByTerms(const ColumnSort &sort, DatabaseType type)
{
    const QString column = SQLMutationBuilder(type).quoteIdentifier(sort.columnName);
    const QString term = column + (sort.direction == SortDirection::ascending ? " ASC" : " DESC");
    if (sort.nullOrder == NullOrder::databaseDefault)
        return { term };
    const bool nullsFirst = sort.nullOrder == NullOrder::first;
    if (type == DatabaseType::mysql)
        return { column + (nullsFirst ? " IS NOT NULL ASC" : " IS NULL ASC"), term };
    return { term + (nullsFirst ? " NULLS FIRST" : " NULLS LAST") };
}

QString orderByClause(const TableQuery &query)
{
    QStringList terms;
    QStringList unsortedKeyColumns = query.table.primaryKeyInKeyOrder();
    for (ColumnSort sort : query.sorts) {
        // A place for NULLs keeps the server from reading an index, so it is named only where there can be any.
        if (const ColumnDefinition *column = query.table.column(sort.columnName); column && !column->isNullable)
            sort.nullOrder = NullOrder::databaseDefault;
        terms += orderByTerms(sort, query.databaseType);
        unsortedKeyColumns.removeAll(sort.columnName);
    }
    // Rows that tie come in another order for each page, so some would show twice and others never. Without
    // any sort all rows tie, and one that is saved would leave its page.
    for (const QString &column : std::as_const(unsortedKeyColumns))
        terms += orderByTerms({ column }, query.databaseType);
    return terms.isEmpty() ? QString() : " ORDER BY " + terms.join(", ");
}

QString fromClause(const TableQuery &query)
{
    const QString where = query.whereClause();
    return "FROM " + SQLMutationBuilder(query.databaseType).qualifiedTableName(query.table.schema, query.table.name)
        + (where.isEmpty() ? "" : ' ' + where);
}

}

QString TableQuery::whereClause() const { return combinedWhereClause(filters, table, databaseType); }

QString TableQuery::pageSQL(const PaginationState &pagination) const
{
    return "SELECT * " + fromClause(*this) + orderByClause(*this)
        + QString(" LIMIT %1 OFFSET %2").arg(pagination.pageSize).arg(pagination.offset());
}

QString TableQuery::countSQL() const { return "SELECT COUNT(*) " + fromClause(*this); }

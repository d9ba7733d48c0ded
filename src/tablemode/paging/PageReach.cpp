#include "tablemode/paging/PageReach.h"

#include "model/editing/SQLMutationBuilder.h"
#include "tablemode/paging/PageOrder.h"

#include <QRegularExpression>

/// Whether `<=` and a literal go by the same order as a sort. MySQL sorts the labels of an enumeration by their number and
/// compares them as texts, and of a text it sorts 1024 bytes. PostgreSQL compares as text what an extension outside the
/// search path has defined.
static bool isComparedAsSorted(const ColumnDefinition &column, DatabaseType type)
{
    static const QRegularExpression inPostgreSQL(
        "\\A(smallint|integer|bigint|numeric|double precision|boolean|uuid|text|character|character varying|date|"
        "timestamp .*)\\z");
    static const QRegularExpression inMySQL(
        "\\A((tiny|small|medium|big)?int|decimal|double|date|datetime|timestamp|year|"
        "(var)?char\\((\\d\\d?|1\\d\\d|2[0-4]\\d|25[0-5])\\))");
    switch (type) {
    case DatabaseType::postgresql: return inPostgreSQL.match(column.underlyingDataType.value_or("")).hasMatch();
    case DatabaseType::mysql: return inMySQL.match(column.declaredType.value_or("")).hasMatch();
    default: return true;
    }
}

static TableQuery withCondition(TableQuery query, const QString &comparison)
{
    const QString column = query.sorts.first().columnName;
    query.filters.initialFilter = SQLMutationBuilder(query.databaseType).quoteIdentifier(column) + comparison;
    // What is compared is not NULL, and needs no place of its own.
    std::ranges::find(query.table.columns, column, &ColumnDefinition::name)->isNullable = false;
    return query;
}

std::optional<TableQuery> withoutNull(const TableQuery &query)
{
    // With a filter, the rows that are left may be few, and finding them twice the greater part of the work.
    if (!takesMoreThanAnIndex(query) || !query.whereClause().isEmpty())
        return std::nullopt;
    const ColumnSort &sort = query.sorts.first();
    const ColumnDefinition *column = query.table.column(sort.columnName);
    const bool endsWithNull = sort.nullOrder == NullOrder::last;
    const auto startsWithColumn = [&sort](const IndexInfo &index) { return index.columns.value(0) == sort.columnName; };
    const bool mayHaveIndex = query.table.isView() || std::ranges::any_of(query.table.indexes, startsWithColumn);
    if (!column || !mayHaveIndex || (column->isNullable && !endsWithNull))
        return std::nullopt;
    return withCondition(query, " IS NOT NULL");
}

QString pageReachSQL(const TableQuery &query, const PaginationState &pagination)
{
    const ColumnSort &sort = query.sorts.first();
    if (!isComparedAsSorted(*query.table.column(sort.columnName), query.databaseType))
        return {};
    const QString name = SQLMutationBuilder(query.databaseType).quoteIdentifier(sort.columnName);
    return "SELECT " + name + ' ' + query.fromClause() + " ORDER BY " + name
        + (sort.direction == SortDirection::ascending ? " ASC" : " DESC")
        + QString(" LIMIT 1 OFFSET %1").arg(pagination.offset() + pagination.pageSize - 1);
}

TableQuery withinReach(TableQuery query, const DatabaseValue &lastValue)
{
    const bool isAscending = query.sorts.first().direction == SortDirection::ascending;
    const QString value = SQLMutationBuilder(query.databaseType).literal(lastValue);
    return withCondition(std::move(query), (isAscending ? " <= " : " >= ") + value);
}

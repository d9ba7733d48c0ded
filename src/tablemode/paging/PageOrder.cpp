#include "tablemode/paging/PageOrder.h"

#include "model/editing/SQLMutationBuilder.h"

#include <QRegularExpression>

namespace {

QStringList sortTerms(const ColumnSort &sort, const TableQuery &query)
{
    const DatabaseType type = query.databaseType;
    const QString column = SQLMutationBuilder(type).quoteIdentifier(sort.columnName);
    const ColumnDefinition *definition = query.table.column(sort.columnName);
    const bool isAscending = sort.direction == SortDirection::ascending;
    const QString term = column + (isAscending ? " ASC" : " DESC");
    const bool nullsFirst = sort.nullOrder == NullOrder::first;
    // To PostgreSQL NULL is more than any value, and to the others less. No index serves any other place, so that is
    // named only where there can be a NULL.
    const bool areFirstByThemselves = isAscending != (type == DatabaseType::postgresql);
    if (sort.nullOrder == NullOrder::databaseDefault || nullsFirst == areFirstByThemselves
        || (definition && !definition->isNullable))
        return { term };
    if (type == DatabaseType::mysql)
        return { column + (nullsFirst ? " IS NOT NULL ASC" : " IS NULL ASC"), term };
    return { term + (nullsFirst ? " NULLS FIRST" : " NULLS LAST") };
}

bool matches(const std::optional<QString> &text, const char *pattern)
{
    return QRegularExpression(QString("\\A(%1)\\z").arg(pattern)).match(text.value_or(QString())).hasMatch();
}

/// Ordered by this, only equal cells tie. Many a type has no order, or one in which 'a' equals 'A' and 1.0 equals 1.00.
QString exactTerm(const ColumnDefinition &definition, DatabaseType type)
{
    const QString column = SQLMutationBuilder(type).quoteIdentifier(definition.name);
    switch (type) {
    case DatabaseType::postgresql: {
        constexpr auto exact
            = "smallint|integer|bigint|boolean|uuid|bytea|text|character|character varying|date|timestamp .*";
        return matches(definition.underlyingDataType, exact) ? column : column + "::text";
    }
    case DatabaseType::mysql:
        if (matches(definition.dataType, ".*int|decimal|float|double|bit|date|datetime|timestamp|time|year"))
            return column;
        // The server sorts by the first 1024 bytes.
        if (matches(definition.declaredType, R"((var)?(char|binary)\((\d\d?|1\d\d|2[0-4]\d|25[0-5])\).*)"))
            return "CAST(" + column + " AS BINARY)";
        return "SHA2(" + column + ", 256)";
    default: return column;
    }
}

/// SQLite lets a key be NULL, in any number of rows.
bool hasKey(const TableInfo &table)
{
    const QStringList key = table.primaryKeyColumns();
    return !key.isEmpty()
        && std::ranges::none_of(key, [&table](const QString &column) { return table.column(column)->isNullable; });
}

/// Where the engine itself says which row of a table is which.
QStringList rowAddress(const TableInfo &table, DatabaseType type)
{
    if (table.isView() || table.isForeign)
        return {};
    if (type == DatabaseType::postgresql)
        return { "tableoid", "ctid" }; // each partition has addresses of its own
    if (type != DatabaseType::sqlite)
        return {};
    QStringList names { "rowid", "_rowid_", "oid" };
    for (const ColumnDefinition &column : table.columns) // which may have taken them
        names.removeAll(column.name.toLower());
    return names.mid(0, 1);
}

}

QString pageOrder(const TableQuery &query)
{
    const TableInfo &table = query.table;
    const DatabaseType type = query.databaseType;
    QStringList terms, sortedColumns;
    for (const ColumnSort &sort : query.sorts) {
        terms += sortTerms(sort, query);
        sortedColumns += sort.columnName;
    }
    // MySQL reads an index, which ends in the key, either forwards or backwards.
    const auto direction = query.sorts.isEmpty() ? SortDirection::ascending : query.sorts.last().direction;
    for (const QString &column : table.primaryKeyInKeyOrder()) {
        if (!sortedColumns.contains(column))
            terms += sortTerms({ column, direction }, query);
    }
    if (terms.isEmpty())
        return {};

    if (!hasKey(table)) {
        const QStringList address = query.hasRowAddresses ? rowAddress(table, type) : QStringList();
        terms += address;
        for (const ColumnDefinition &column : address.isEmpty() ? table.columns : QList<ColumnDefinition>())
            terms += exactTerm(column, type);
    }
    return " ORDER BY " + terms.join(", ");
}

bool takesMoreThanAnIndex(const TableQuery &query)
{
    if (query.sorts.isEmpty())
        return false;
    const ColumnSort &sort = query.sorts.first();
    const bool movesNull = sortTerms(sort, query) != sortTerms({ sort.columnName, sort.direction }, query);
    // The others sort only those rows that tie in the index.
    return movesNull || (query.databaseType == DatabaseType::mysql && !hasKey(query.table));
}

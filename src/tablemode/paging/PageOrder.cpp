#include "tablemode/paging/PageOrder.h"

#include "model/editing/SQLMutationBuilder.h"

#include <QRegularExpression>

namespace {

QStringList sortTerms(const ColumnSort &sort, DatabaseType type)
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

QString pageOrder(const TableInfo &table, const QList<ColumnSort> &sorts, DatabaseType type)
{
    QStringList terms, sortedColumns;
    for (ColumnSort sort : sorts) {
        // A place for NULLs keeps the server from reading an index, so it is named only where there can be any.
        if (const ColumnDefinition *column = table.column(sort.columnName); column && !column->isNullable)
            sort.nullOrder = NullOrder::databaseDefault;
        terms += sortTerms(sort, type);
        sortedColumns += sort.columnName;
    }
    const QStringList key = table.primaryKeyInKeyOrder();
    for (const QString &column : key) {
        if (!sortedColumns.contains(column))
            terms += sortTerms({ column }, type);
    }
    if (terms.isEmpty())
        return {};

    // SQLite lets a key be NULL, in any number of rows.
    const auto isNullable = [&table](const QString &column) { return table.column(column)->isNullable; };
    if (!key.isEmpty() && std::ranges::none_of(key, isNullable))
        return " ORDER BY " + terms.join(", ");
    if (const QStringList address = rowAddress(table, type); !address.isEmpty())
        return " ORDER BY " + (terms + address).join(", ");
    for (const ColumnDefinition &column : table.columns)
        terms += exactTerm(column, type);
    return " ORDER BY " + terms.join(", ");
}

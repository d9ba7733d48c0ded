/*
 * Turns a cell of a foreign-key column into the SQL that finds the row it points to. The table's
 * flat list of column pairs is grouped into whole keys first, then the key with that cell's column
 * is filled with the row's values, and the result is written out for one type of database.
 */
#include "model/editing/ForeignKeyNavigation.h"

QList<QList<ForeignKeyInfo>> wholeForeignKeys(const TableInfo &table)
{
    QList<QList<ForeignKeyInfo>> keys;
    for (const ForeignKeyInfo &pair : table.foreignKeys) {
        // The name is looked for in all groups so far, so pairs of one key come together even if
        // another key's pair stands between them.
        const auto named = std::ranges::find(keys, pair.name, [](const auto &key) { return key.first().name; });
        if (named != keys.end())
            named->append(pair);
        else if (pair.continuesUnnamedKey && !keys.isEmpty())
            keys.last().append(pair);
        else
            keys.append({ pair });
    }
    return keys;
}

std::optional<ForeignKeyNavigation>
ForeignKeyNavigation::resolve(const TableInfo &table, const QString &columnName,
                              const std::function<DatabaseValue(const QString &)> &valueOf)
{
    const ForeignKeyInfo *first = table.foreignKey(columnName);
    if (!first || valueOf(columnName).isNull())
        return std::nullopt;
    ForeignKeyNavigation navigation { { first->referencedTable, first->referencedSchema.value_or(table.schema) } };
    const auto keys = wholeForeignKeys(table);
    const auto key = std::ranges::find_if(keys, [first](const auto &pairs) { return pairs.contains(*first); });
    for (const ForeignKeyInfo &pair : *key) {
        // With (a, b) = (7, NULL) and the cell in a, only the column that a refers to is compared.
        if (valueOf(pair.sourceColumn).isNull())
            continue;
        navigation.key.append({ pair.referencedColumn, valueOf(pair.sourceColumn) });
        if (const ColumnDefinition *source = table.column(pair.sourceColumn))
            navigation.target.columns.append({ pair.referencedColumn, source->dataType });
    }
    return navigation;
}

QString ForeignKeyNavigation::condition(DatabaseType type) const
{
    return SQLMutationBuilder(type).keyCondition(target, key);
}

QString ForeignKeyNavigation::query(DatabaseType type) const
{
    return "SELECT * FROM " + SQLMutationBuilder(type).qualifiedTableName(target.schema, target.name) + " WHERE "
        + condition(type);
}

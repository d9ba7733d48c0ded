#include "model/editing/ForeignKeyNavigation.h"

#include <QHash>

/// `member` is one of `pairs`.
static QList<ForeignKeyInfo> wholeKeyOf(const ForeignKeyInfo &member, const QList<ForeignKeyInfo> &pairs)
{
    QHash<QString, QList<ForeignKeyInfo>> keys;
    QString keyName, wantedName;
    for (const ForeignKeyInfo &pair : pairs) {
        if (!pair.continuesUnnamedKey)
            keyName = pair.name;
        if (pair == member)
            wantedName = keyName;
        keys[keyName].append(pair);
    }
    return keys[wantedName];
}

std::optional<ForeignKeyNavigation>
ForeignKeyNavigation::resolve(const TableInfo &table, const QString &columnName,
                              const std::function<DatabaseValue(const QString &)> &valueOf)
{
    const ForeignKeyInfo *first = table.foreignKey(columnName);
    if (!first || valueOf(columnName).isNull())
        return std::nullopt;
    ForeignKeyNavigation navigation { { first->referencedTable, first->referencedSchema.value_or(table.schema) } };
    for (const ForeignKeyInfo &pair : wholeKeyOf(*first, table.foreignKeys)) {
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

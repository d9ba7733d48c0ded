#include "model/SchemaInfo.h"

namespace {

template <typename Record> const Record *named(const QList<Record> &records, const QString &name)
{
    const auto found = std::ranges::find(records, name, &Record::name);
    return found == records.end() ? nullptr : &*found;
}

QList<TableInfo> joined(const QList<SchemaEntry> &schemas, QList<TableInfo> SchemaEntry::*list)
{
    QList<TableInfo> all;
    for (const SchemaEntry &entry : schemas)
        all += entry.*list;
    return all;
}

}

QString IndexInfo::coverage() const
{
    return columns.join(", ") + (includedColumns.isEmpty() ? "" : " INCLUDE (" + includedColumns.join(", ") + ')')
        + (predicate ? " WHERE " + *predicate : "") + (isValid ? "" : " INVALID");
}

QString ForeignKeyInfo::shownTarget(const QString &ownSchema) const
{
    const QString schema = referencedSchema.value_or(ownSchema);
    return (schema == ownSchema ? "" : schema + '.') + referencedTable;
}

QStringList TableInfo::primaryKeyColumns() const
{
    QStringList names;
    for (const ColumnDefinition &definition : columns) {
        if (definition.isPrimaryKey)
            names << definition.name;
    }
    return names;
}

QStringList TableInfo::primaryKeyInKeyOrder() const
{
    QStringList names = primaryKeyColumns();
    std::ranges::stable_sort(names, {}, [this](const QString &name) { return column(name)->primaryKeyPosition; });
    return names;
}

const ColumnDefinition *TableInfo::column(const QString &columnName) const { return named(columns, columnName); }

const ForeignKeyInfo *TableInfo::foreignKey(const QString &columnName) const
{
    const auto found = std::ranges::find(foreignKeys, columnName, &ForeignKeyInfo::sourceColumn);
    return found == foreignKeys.end() ? nullptr : &*found;
}

QList<TableInfo> SchemaInfo::tables() const { return joined(schemas, &SchemaEntry::tables); }

QList<TableInfo> SchemaInfo::views() const { return joined(schemas, &SchemaEntry::views); }

const TableInfo *SchemaInfo::find(const QString &schema, const QString &name) const
{
    const SchemaEntry *entry = named(schemas, schema);
    if (!entry)
        return nullptr;
    const TableInfo *table = named(entry->tables, name);
    return table ? table : named(entry->views, name);
}

#include "drift/check/eloquent/SchemaDraft.h"

#include "model/sql/CanonicalSQL.h"

namespace eloquent {

TableInfo *SchemaDraft::table(const QString &name)
{
    const auto found = tables.find(name);
    return found == tables.end() ? nullptr : &found->second;
}

void SchemaDraft::dropTable(const QString &name)
{
    tables.erase(name);
    partlyKnownTables.remove(name);
    optionalTables.remove(name);
    droppedTables.insert(name);
}

void SchemaDraft::createUnnamed(const QString &reason)
{
    unknownNames.insert(reason);
    droppedTables.clear();
}

void SchemaDraft::renameTable(const QString &from, const QString &to)
{
    auto renamed = tables.extract(from);
    if (renamed) {
        renamed.key() = renamed.mapped().name = to;
        tables.insert(std::move(renamed));
    } else {
        tables[to] = { .name = to, .schema = "public" };
        concede(to, {});
    }
    if (partlyKnownTables.contains(from))
        partlyKnownTables.insert(to, partlyKnownTables.take(from));
    if (optionalTables.remove(from))
        optionalTables.insert(to);
    droppedTables.insert(from);
    for (auto &[name, table] : tables) {
        for (ForeignKeyInfo &key : table.foreignKeys) {
            if (key.referencedTable == from)
                key.referencedTable = to;
        }
    }
}

void SchemaDraft::dropColumn(TableInfo &table, const QString &name) const
{
    table.columns.removeIf([&](const ColumnDefinition &column) { return column.name == name; });
    table.foreignKeys.removeIf([&](const ForeignKeyInfo &key) { return key.sourceColumn == name; });
    // MySQL keeps an index over the remaining columns.
    const bool shortens = dialect == DatabaseType::mysql;
    table.indexes.removeIf([&](const IndexInfo &index) {
        return index.columns.contains(name) && (!shortens || index.columns.size() == 1);
    });
    for (IndexInfo &index : table.indexes)
        index.columns.removeAll(name);
}

void SchemaDraft::addPrefix(const QString &prefix)
{
    const auto prefixed = [&prefix](QString name) { return name.insert(name.lastIndexOf('.') + 1, prefix); };
    for (auto &[name, table] : std::exchange(tables, {})) {
        table.name = prefixed(name);
        for (ForeignKeyInfo &key : table.foreignKeys) {
            if (!key.referencedTable.isEmpty())
                key.referencedTable = prefixed(key.referencedTable);
        }
        tables.emplace(table.name, table);
    }
    for (const auto &[name, reason] : std::exchange(partlyKnownTables, {}).asKeyValueRange())
        partlyKnownTables.insert(prefixed(name), reason);
    for (QSet<QString> *names : { &optionalTables, &droppedTables }) {
        for (const QString &name : std::exchange(*names, {}))
            names->insert(prefixed(name));
    }
}

void SchemaDraft::concede(const QString &name, const QString &reason)
{
    if (partlyKnownTables.value(name).isEmpty())
        partlyKnownTables.insert(name, reason);
}

void SchemaDraft::disown(const QString &name, const QString &reason)
{
    tables.erase(name);
    optionalTables.remove(name);
    concede(name, reason);
}

void SchemaDraft::concedeAll(const QString &reason)
{
    for (const auto &[name, table] : tables)
        concede(name, reason);
}

void SchemaDraft::doubtAll(const QString &reason)
{
    concedeAll(reason);
    for (const auto &[name, table] : tables)
        optionalTables.insert(name);
}

void SchemaDraft::forget(TableInfo &table, const QStringList &names) const
{
    table.columns.removeIf([&](const ColumnDefinition &column) { return names.contains(column.name); });
    table.foreignKeys.removeIf(
        [&](const ForeignKeyInfo &key) { return names.contains(key.name) || names.contains(key.sourceColumn); });
    table.indexes.removeIf([&](const IndexInfo &index) {
        return names.contains(index.name)
            || std::ranges::any_of(index.columns, [&](const QString &column) { return names.contains(column); });
    });
}

/// Keeps of the columns what both say.
static void intersectColumns(QList<ColumnDefinition> &columns, const TableInfo &other)
{
    columns.removeIf([&other](const ColumnDefinition &column) {
        const ColumnDefinition *twin = other.column(column.name);
        return !twin || twin->isNullable != column.isNullable || twin->isPrimaryKey != column.isPrimaryKey;
    });
    for (ColumnDefinition &column : columns) {
        const ColumnDefinition &twin = *other.column(column.name);
        if (twin.dataType != column.dataType)
            column.dataType = unknownType;
        if (twin.defaultValue != column.defaultValue)
            column.defaultValue = unknownDefault;
    }
}

void SchemaDraft::mergeWith(const SchemaDraft &other, const QString &reason)
{
    const auto doubt = [&](const QString &name) {
        concede(name, reason);
        optionalTables.insert(name);
    };
    for (auto &[name, table] : tables) {
        const auto found = other.tables.find(name);
        if (found == other.tables.end()) {
            doubt(name);
        } else if (table != found->second) {
            const TableInfo &twin = found->second;
            intersectColumns(table.columns, twin);
            table.indexes.removeIf([&twin](const IndexInfo &index) { return !twin.indexes.contains(index); });
            table.foreignKeys.removeIf([&twin](const ForeignKeyInfo &key) { return !twin.foreignKeys.contains(key); });
            concede(name, reason);
        }
    }
    for (const auto &[name, table] : other.tables) {
        if (tables.emplace(name, table).second)
            doubt(name);
    }
    for (const auto &[name, otherReason] : other.partlyKnownTables.asKeyValueRange())
        concede(name, otherReason);
    unknownRename = unknownRename.isEmpty() ? other.unknownRename : unknownRename;
    optionalTables += other.optionalTables;
    unknownNames += other.unknownNames;
    droppedTables.intersect(other.droppedTables);
}

}

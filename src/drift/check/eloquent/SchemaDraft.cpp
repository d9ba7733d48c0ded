#include "drift/check/eloquent/SchemaDraft.h"

namespace eloquent {

TableInfo *SchemaDraft::table(const QString &name)
{
    const auto found = tables.find(name);
    return found == tables.end() ? nullptr : &found->second;
}

void SchemaDraft::disown(const QString &name, const QString &reason)
{
    tables.erase(name);
    if (partlyKnownTables.value(name).isEmpty())
        partlyKnownTables.insert(name, reason);
}

void SchemaDraft::dropTable(const QString &name)
{
    tables.erase(name);
    partlyKnownTables.remove(name);
    droppedTables.insert(name);
}

void SchemaDraft::renameTable(const QString &from, const QString &to)
{
    auto renamed = tables.extract(from);
    if (renamed) {
        renamed.key() = renamed.mapped().name = to;
        tables.insert(std::move(renamed));
    } else {
        disown(to);
    }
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

}

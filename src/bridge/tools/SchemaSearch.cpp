#include "bridge/tools/SchemaSearch.h"

#include "bridge/tools/QualifyingNames.h"

bool isSearched(MCPSearchItemType kind, const QString &type) { return type == "all" || type == rawValue(kind); }

QList<MCPSearchItem> searchItems(const QList<SchemaEntry> &schemas, const QString &query, const QString &type)
{
    const QualifyingNames names(schemas);
    using Kind = MCPSearchItemType;
    const auto matches = [&query](const QString &text) { return text.contains(query, Qt::CaseInsensitive); };

    QList<MCPSearchItem> items;
    for (const SchemaEntry &entry : schemas) {
        for (const TableInfo &table : entry.tables + entry.views) {
            if (matches(table.name)) {
                const QString context
                    = QString("%1 in %2 — %3 columns")
                          .arg(table.isView() ? "view" : "table", entry.name, QString::number(table.columns.size()));
                items.append({ table.name, Kind::table, context });
            }
            for (const ColumnDefinition &column : table.columns) {
                if (matches(column.name))
                    items.append(
                        { column.name, Kind::column, names(table) + '.' + column.name + ": " + column.dataType });
            }
            for (const IndexInfo &index : table.indexes) {
                if (matches(index.name)) {
                    const QString context
                        = QString("%1%2 on %3(%4)")
                              .arg(index.isUnique ? "unique " : "", index.indexType, names(table), index.coverage());
                    items.append({ index.name, Kind::index, context });
                }
            }
            for (const ForeignKeyInfo &key : table.foreignKeys) {
                if (matches(key.name) || matches(key.sourceColumn) || matches(key.referencedTable)) {
                    const QString context
                        = QString("%1.%2 -> %3.%4")
                              .arg(names(table), key.sourceColumn, names.referenced(table, key), key.referencedColumn);
                    items.append({ key.name, Kind::fk, context });
                }
            }
        }
        for (const FunctionInfo &function : entry.functions) {
            if (matches(function.name))
                items.append({ names(entry.name, function.name), Kind::function,
                               function.arguments + " -> " + function.returnType });
        }
        for (const ProcedureInfo &procedure : entry.procedures) {
            if (matches(procedure.name))
                items.append({ names(entry.name, procedure.name), Kind::procedure, procedure.arguments });
        }
    }
    items.removeIf([&type](const MCPSearchItem &item) { return !isSearched(item.type, type); });
    return items;
}

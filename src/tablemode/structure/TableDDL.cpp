#include "tablemode/structure/TableDDL.h"

#include <algorithm>

namespace {

const QString indent = QStringLiteral("    ");

QList<ColumnDefinition> columnsByPosition(const TableInfo &table)
{
    QList<ColumnDefinition> columns = table.columns;
    std::ranges::stable_sort(columns, {}, &ColumnDefinition::position);
    return columns;
}

QString columnDDLLine(const ColumnDefinition &column)
{
    QString line = indent + column.name + ' ' + column.dataType.toUpper();
    if (!column.isNullable)
        line += " NOT NULL";
    if (column.defaultValue)
        line += " DEFAULT " + *column.defaultValue;
    return line;
}

QString foreignKeyActionClause(const QString &onDelete, const QString &onUpdate)
{
    const auto clause = [](const QString &event, const QString &action) {
        return action.toUpper() == "NO ACTION" ? QString() : " ON " + event + ' ' + action.toUpper();
    };
    return clause("DELETE", onDelete) + clause("UPDATE", onUpdate);
}

QString tableDDL(const TableInfo &table)
{
    QStringList entries, keyColumns;
    for (const ColumnDefinition &column : columnsByPosition(table)) {
        entries.append(columnDDLLine(column));
        if (column.isPrimaryKey)
            keyColumns.append(column.name);
    }
    if (!keyColumns.isEmpty())
        entries.append(indent + "PRIMARY KEY (" + keyColumns.join(", ") + ')');
    for (const ForeignKeyInfo &key : table.foreignKeys) {
        entries.append(indent
                       + QString("CONSTRAINT %1 FOREIGN KEY (%2) REFERENCES %3 (%4)")
                             .arg(key.name, key.sourceColumn, key.referencedTable, key.referencedColumn)
                       + foreignKeyActionClause(key.onDelete, key.onUpdate));
    }

    QString indexLines;
    for (const IndexInfo &index : table.indexes) {
        // The primary key's own index is said above.
        if (!index.name.contains("pkey")) {
            indexLines += QString("\nCREATE %1 %2 ON %3 (%4);")
                              .arg(QString(index.isUnique ? "UNIQUE INDEX" : "INDEX"), index.name, table.id(),
                                   index.columns.join(", "));
        }
    }
    const QString definition = "CREATE TABLE " + table.id() + " (\n" + entries.join(",\n") + "\n);";
    return indexLines.isEmpty() ? definition : definition + '\n' + indexLines;
}

QString viewDDL(const TableInfo &view)
{
    QStringList entries;
    for (const ColumnDefinition &column : columnsByPosition(view))
        entries.append(indent + column.name + " -- " + column.dataType);
    return QString("-- View definition (columns only, query not available)\n"
                   "-- Use: SELECT pg_get_viewdef('%1') for full definition\n"
                   "\n"
                   "CREATE OR REPLACE VIEW %1 AS\n"
                   "SELECT\n"
                   "%2\n"
                   "FROM ...;")
        .arg(view.id(), entries.join(",\n"));
}

}

QString ddlText(const TableInfo &table) { return table.isView() ? viewDDL(table) : tableDDL(table); }

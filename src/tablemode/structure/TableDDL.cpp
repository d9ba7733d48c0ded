#include "tablemode/structure/TableDDL.h"

#include "model/editing/ForeignKeyNavigation.h"
#include "model/sql/SQLExpression.h"
#include "model/sql/SQLNames.h"

#include <algorithm>

namespace {

const QString indent = QStringLiteral("    ");

QList<ColumnDefinition> columnsByPosition(const TableInfo &table)
{
    QList<ColumnDefinition> columns = table.columns;
    std::ranges::stable_sort(columns, {}, &ColumnDefinition::position);
    return columns;
}

QString tableName(const std::optional<QString> &schema, const QString &name, DatabaseType type)
{
    return (schema ? quotedWhereNeeded(*schema, type) + '.' : "") + quotedWhereNeeded(name, type);
}

QString nameList(QStringList names, DatabaseType type)
{
    for (QString &name : names)
        name = quotedWhereNeeded(name, type);
    return '(' + names.join(", ") + ')';
}

QString columnDDLLine(const ColumnDefinition &column, DatabaseType type)
{
    const QString typeName = column.declaredType.value_or(column.dataType);
    const QString value = column.valueClause.value_or(column.defaultValue ? "DEFAULT " + *column.defaultValue : "");
    // MySQL takes the expression only right after the type.
    const bool isGenerated = value.startsWith("GENERATED");
    // Many a MySQL server makes a TIMESTAMP NOT NULL unless it is told otherwise.
    const bool saysNull = type == DatabaseType::mysql && column.dataType == "timestamp" && !isGenerated;
    const QString nullability = !column.isNullable ? "NOT NULL" : saysNull ? "NULL" : "";
    // SQLite keeps a type's name as it is written.
    QStringList parts { quotedWhereNeeded(column.name, type),
                        type == DatabaseType::sqlite ? typeName : uppercasedOutsideQuotes(typeName),
                        isGenerated ? value : nullability, isGenerated ? nullability : value };
    parts.removeAll(QString());
    return parts.join(' ');
}

QString foreignKeyActionClause(const ForeignKeyInfo &key, DatabaseType type)
{
    // Where nothing is said, MariaDB takes RESTRICT.
    const auto clause = [type](const QString &event, const QString &action) {
        const bool goesWithoutSaying = action.toUpper() == "NO ACTION" && type != DatabaseType::mysql;
        return goesWithoutSaying ? QString() : " ON " + event + ' ' + action.toUpper();
    };
    return clause("DELETE", key.onDelete) + clause("UPDATE", key.onUpdate);
}

QString foreignKeyLine(const QList<ForeignKeyInfo> &pairs, DatabaseType type)
{
    QStringList sources, targets;
    for (const ForeignKeyInfo &pair : pairs) {
        sources << pair.sourceColumn;
        targets << pair.referencedColumn;
    }
    const ForeignKeyInfo &key = pairs.first();
    // The names of SQLite's keys are made up.
    const QString name = type == DatabaseType::sqlite ? "" : "CONSTRAINT " + quotedWhereNeeded(key.name, type) + ' ';
    return name + "FOREIGN KEY " + nameList(sources, type) + " REFERENCES "
        + tableName(key.referencedSchema, key.referencedTable, type)
        + (targets.contains("") ? "" : ' ' + nameList(targets, type)) + foreignKeyActionClause(key, type);
}

QString tableDDL(const TableInfo &table, DatabaseType type)
{
    QStringList entries, indexes;
    for (const ColumnDefinition &column : columnsByPosition(table))
        entries << columnDDLLine(column, type);
    for (const IndexInfo &index : table.indexes) {
        if (!index.definition.isEmpty())
            indexes << index.definition;
    }

    // MySQL's indexes are lines of the table, and the primary key is one of them.
    if (type == DatabaseType::mysql) {
        std::ranges::stable_partition(indexes, [](const QString &line) { return line.startsWith("PRIMARY KEY"); });
        entries += std::exchange(indexes, {});
    } else if (const QStringList key = table.primaryKeyInKeyOrder(); !key.isEmpty()) {
        entries << "PRIMARY KEY " + nameList(key, type);
    }
    for (const IndexInfo &index : table.indexes) {
        if (index.definition.isEmpty())
            entries << "UNIQUE " + nameList(index.columns, type);
    }
    for (const QList<ForeignKeyInfo> &pairs : wholeForeignKeys(table))
        entries << foreignKeyLine(pairs, type);

    QStringList blocks { "CREATE TABLE " + tableName(table.schema, table.name, type) + " (\n" + indent
                             + entries.join(",\n" + indent) + "\n)",
                         indexes.join(";\n") };
    blocks.removeAll(QString());
    return blocks.join(";\n\n") + ';';
}

/// What the server itself answers with the whole view.
QString definitionQuery(const TableInfo &view, DatabaseType type)
{
    const QString name = tableName(view.schema, view.name, type);
    const SQLMutationBuilder sql(type);
    switch (type) {
    case DatabaseType::mysql: return "SHOW CREATE VIEW " + name;
    case DatabaseType::sqlite:
        return "SELECT sql FROM sqlite_master WHERE name = " + sql.literal(DatabaseValue::text(view.name));
    default: return "SELECT pg_get_viewdef(" + sql.literal(DatabaseValue::text(name)) + ')';
    }
}

QString viewDDL(const TableInfo &view, DatabaseType type)
{
    QStringList entries;
    for (const ColumnDefinition &column : columnsByPosition(view)) {
        const QString typeName = column.declaredType.value_or(column.dataType); // SQLite often knows none
        entries.append(indent + quotedWhereNeeded(column.name, type) + (typeName.isEmpty() ? "" : " -- " + typeName));
    }
    return QString("-- View definition (columns only, query not available)\n"
                   "-- Use: %3 for full definition\n"
                   "\n"
                   "CREATE OR REPLACE VIEW %1 AS\n"
                   "SELECT\n"
                   "%2\n"
                   "FROM ...;")
        .arg(tableName(view.schema, view.name, type), entries.join(",\n"), definitionQuery(view, type).simplified());
}

}

QString ddlText(const TableInfo &table, DatabaseType type)
{
    return table.isView() ? viewDDL(table, type) : tableDDL(table, type);
}

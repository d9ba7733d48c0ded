#include "editor/completion/SchemaNames.h"

#include <QSet>

SchemaNames::SchemaNames(const SchemaInfo &schema, QString database) : database(std::move(database))
{
    for (const SchemaEntry &entry : schema.schemas) {
        QStringList &tablesOfSchema = tablesBySchema[entry.name];
        for (const TableInfo &table : entry.tables + entry.views) {
            tablesOfSchema << table.name;
            for (const QString &name : { table.name, entry.name + '.' + table.name }) {
                columnsByTable.insert(name, table.columns);
                m_tablesByLowerCase.insert(name.toLower(), name);
            }
        }
        tablesOfSchema.sort();
        tables << tablesOfSchema;
    }
    tables.sort();
    tables.removeDuplicates();
    plainAndQualifiedTables = columnsByTable.keys();
    plainAndQualifiedTables.sort();

    QSet<QStringView> seen;
    for (const QString &table : std::as_const(plainAndQualifiedTables)) {
        for (const ColumnDefinition &column : *columnsByTable.constFind(table)) {
            if (!seen.contains(column.name)) {
                seen.insert(column.name);
                distinctColumns.append({ column.name, table });
            }
        }
    }
}

std::optional<QString> SchemaNames::findTable(QStringView name) const
{
    const QString typed = name.toString();
    if (columnsByTable.contains(typed))
        return typed;
    const auto found = m_tablesByLowerCase.find(typed.toLower());
    return found == m_tablesByLowerCase.end() ? std::nullopt : std::optional(*found);
}

std::optional<QString> SchemaNames::findSchema(QStringView name) const
{
    const auto found = std::find_if(tablesBySchema.keyBegin(), tablesBySchema.keyEnd(), [name](const QString &schema) {
        return name.compare(schema, Qt::CaseInsensitive) == 0;
    });
    return found == tablesBySchema.keyEnd() ? std::nullopt : std::optional(*found);
}

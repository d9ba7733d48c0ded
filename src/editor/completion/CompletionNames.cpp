#include "editor/completion/CompletionNames.h"

#include "model/sql/SQLNames.h"

#include <QSet>

CompletionNames::CompletionNames(const SchemaInfo &schema, QString database, DatabaseType dialect)
    : database(std::move(database)),
      dialect(dialect)
{
    for (const SchemaEntry &entry : schema.schemas) {
        QList<Spelling> &tablesOfSchema = tablesBySchema[entry.name];
        const QString prefix = written(entry.name) + '.';
        for (const TableInfo &table : entry.tables + entry.views) {
            const QString name = written(table.name);
            tables.append(
                { entry.name, table.name, table.needsSchema ? prefix + name : name, table.needsSchema, table.columns });
            tableSpellings.append({ tables.last().sql, table.name });
            if (!table.needsSchema)
                tableSpellings.append({ prefix + name, {} });
            tablesOfSchema.append({ name, table.name });
        }
        std::ranges::sort(tablesOfSchema, {}, &Spelling::name);
    }
    std::ranges::sort(tables, {}, &Table::sql);
    std::ranges::sort(tableSpellings, {}, &Spelling::sql);

    QSet<QStringView> seen;
    for (qsizetype place = 0; place < tables.size(); ++place) {
        const Table &table = std::as_const(tables)[place];
        m_tablesByName.insert(table.name.toLower(), place);
        for (const ColumnDefinition &column : table.columns) {
            if (!seen.contains(column.name)) {
                seen.insert(column.name);
                distinctColumns.append({ column.name, table.shownName() });
            }
        }
    }
}

const CompletionNames::Table *CompletionNames::findTable(const QString &schema, const QString &name) const
{
    const Table *best = nullptr;
    const auto rank = [&](const Table &table) {
        return std::pair(schema.isEmpty() ? !table.needsSchema : table.schema == schema, table.name == name);
    };
    const auto [begin, end] = m_tablesByName.equal_range(name.toLower());
    for (auto place = begin; place != end; ++place) {
        const Table &table = tables[*place];
        const bool isInSchema = schema.isEmpty() || table.schema.compare(schema, Qt::CaseInsensitive) == 0;
        if (isInSchema && (!best || rank(table) > rank(*best)))
            best = &table;
    }
    return best;
}

std::optional<QString> CompletionNames::findSchema(const QString &name) const
{
    if (tablesBySchema.contains(name))
        return name;
    const auto found = std::find_if(tablesBySchema.keyBegin(), tablesBySchema.keyEnd(), [&](const QString &schema) {
        return name.compare(schema, Qt::CaseInsensitive) == 0;
    });
    return found == tablesBySchema.keyEnd() ? std::nullopt : std::optional(*found);
}

QString CompletionNames::written(const QString &name) const { return typedName(name, dialect); }

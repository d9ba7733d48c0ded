#include "inspectors/diagram/Diagram.h"

#include <QHash>
#include <QSet>

namespace {

constexpr qsizetype usualRowLimit = 12;

struct Reference {
    qsizetype source;
    qsizetype target;
    ForeignKeyInfo key;
};

/// Those whose target is among the tables; a composite key once.
QList<Reference> referencesAmong(const QList<TableInfo> &tables)
{
    QHash<std::pair<QString, QString>, qsizetype> indexes;
    for (qsizetype index = 0; index < tables.size(); ++index)
        indexes.insert({ tables[index].schema, tables[index].name }, index);

    QList<Reference> references;
    for (qsizetype source = 0; source < tables.size(); ++source) {
        QSet<QString> seenKeys;
        for (const ForeignKeyInfo &key : tables[source].foreignKeys) {
            const auto target
                = indexes.constFind({ key.referencedSchema.value_or(tables[source].schema), key.referencedTable });
            if (target != indexes.cend() && !seenKeys.contains(key.name) && !key.continuesUnnamedKey)
                references.append({ source, *target, key });
            seenKeys.insert(key.name);
        }
    }
    return references;
}

/// As it is declared, and what fills the column by itself.
QString typeOf(const ColumnDefinition &column)
{
    const QString type = column.declaredType.value_or(column.dataType), value = column.valueClause.value_or("");
    if (value.endsWith("AS IDENTITY"))
        return type + " identity";
    if (value.endsWith("AUTO_INCREMENT"))
        return type + " auto_increment";
    return value.startsWith("GENERATED") ? type + " generated" : type;
}

/// Keys and the columns at which lines end always get a row; the others fill what is left.
QList<Diagram::Row> rowsOf(const TableInfo &table, const QSet<QString> &referencedColumns)
{
    QList<Diagram::Row> rows;
    for (const ColumnDefinition &column : table.columns) {
        const bool isForeignKey = std::ranges::count(table.foreignKeys, column.name, &ForeignKeyInfo::sourceColumn) > 0;
        rows.append({ column.name, typeOf(column), column.isPrimaryKey, isForeignKey });
    }
    for (qsizetype index = rows.size() - 1; index >= 0 && rows.size() > usualRowLimit; --index) {
        if (!rows[index].isPrimaryKey && !rows[index].isForeignKey && !referencedColumns.contains(rows[index].name))
            rows.removeAt(index);
    }
    return rows;
}

Diagram::LinkEnd linkEnd(const Diagram &diagram, qsizetype table, const QString &column)
{
    const QList<Diagram::Row> &rows = diagram.tables[table].rows;
    const auto row = std::ranges::find(rows, column, &Diagram::Row::name);
    return { table, row == rows.end() ? std::nullopt : std::optional(row - rows.begin()) };
}

}

Diagram Diagram::of(const SchemaInfo &schema)
{
    QList<TableInfo> tables = schema.tables();
    tables.removeIf([](const TableInfo &table) { return table.isView(); });
    const QList<Reference> references = referencesAmong(tables);
    QList<QSet<QString>> referencedColumns(tables.size());
    for (const Reference &reference : references)
        referencedColumns[reference.target].insert(reference.key.referencedColumn);
    const bool hasSeveralSchemas
        = std::ranges::adjacent_find(tables, std::not_equal_to(), &TableInfo::schema) != tables.end();

    Diagram diagram;
    for (qsizetype index = 0; index < tables.size(); ++index) {
        const TableInfo &table = tables[index];
        const QList<Row> rows = rowsOf(table, referencedColumns[index]);
        diagram.tables.append(
            { hasSeveralSchemas ? table.id() : table.shownName(), rows, table.columns.size() - rows.size() });
    }
    for (const auto &[source, target, key] : references) {
        diagram.links.append(
            { linkEnd(diagram, source, key.sourceColumn), linkEnd(diagram, target, key.referencedColumn) });
    }
    return diagram;
}

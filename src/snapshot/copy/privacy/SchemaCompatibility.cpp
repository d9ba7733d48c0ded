#include "snapshot/copy/privacy/SchemaCompatibility.h"

#include "model/sql/CanonicalSQL.h"
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/privacy/SnapshotColumnID.h"

namespace {

bool areCompatibleTypes(const QString &source, const QString &destination)
{
    if (source == destination)
        return true;
    // Case counts in a quoted name, and the canonical form has none.
    if (source.contains('"') || destination.contains('"'))
        return false;
    const QString one = canonicalSQLType(source, DatabaseType::postgresql);
    const QString other = canonicalSQLType(destination, DatabaseType::postgresql);
    return one == other || (one.endsWith("[]") && other == "array") || (other.endsWith("[]") && one == "array");
}

QStringList columnIssues(const QString &name, const ColumnDefinition &source, const ColumnDefinition &destination)
{
    QStringList issues;
    if (!areCompatibleTypes(source.dataType, destination.dataType)) {
        issues << name + " has incompatible type (source: " + source.dataType + ", destination: " + destination.dataType
                + ").";
    }
    if (source.isNullable && !destination.isNullable)
        issues << "Destination column " + name + " is NOT NULL while the source allows NULL.";
    if (source.generation != destination.generation)
        issues << "Generated/identity behavior differs for " + name + '.';
    if (source.enumValues != destination.enumValues)
        issues << "Enum values differ for " + name + '.';
    return issues;
}

QStringList tableIssues(const SnapshotTableID &table, const TableInfo &source, const TableInfo &destination)
{
    QStringList issues;
    const auto nameOf
        = [&](const ColumnDefinition &column) { return SnapshotColumnID { table, column.name }.description(); };
    for (const ColumnDefinition &column : source.columns) {
        if (const ColumnDefinition *counterpart = destination.column(column.name))
            issues << columnIssues(nameOf(column), column, *counterpart);
        else
            issues << "Destination is missing column " + nameOf(column) + '.';
    }
    for (const ColumnDefinition &column : destination.columns) {
        if (!source.column(column.name) && !column.defaultValue && !column.isNullable && !column.generation)
            issues << "Destination requires extra column " + nameOf(column)
                    + " but the source snapshot cannot provide it.";
    }
    if (source.primaryKeyColumns() != destination.primaryKeyColumns())
        issues << "Primary-key columns differ for " + table.description() + '.';
    return issues;
}

bool allHaveCounterparts(const QList<SnapshotRelationship> &keys, const QList<SnapshotRelationship> &others)
{
    return std::ranges::all_of(keys, [&others](const SnapshotRelationship &key) {
        return std::ranges::any_of(others, [&key](const SnapshotRelationship &other) { return key.joinsLike(other); });
    });
}

const TableInfo *findTable(const SchemaInfo &schema, const SnapshotTableID &id)
{
    const TableInfo *table = schema.find(id.schema, id.name);
    return table && !table->isView() ? table : nullptr;
}

}

QStringList checkSchemaCompatibility(const SchemaInfo &sourceSchema, const SchemaInfo &destinationSchema,
                                     const QSet<SnapshotTableID> &plannedTables)
{
    const SchemaRelationshipGraph sourceGraph(sourceSchema);
    const SchemaRelationshipGraph destinationGraph(destinationSchema);
    QStringList issues;
    for (const SnapshotTableID &table : plannedTables) {
        const TableInfo *source = findTable(sourceSchema, table);
        const TableInfo *destination = findTable(destinationSchema, table);
        if (source && destination)
            issues << tableIssues(table, *source, *destination);
        else if (source)
            issues << "Destination is missing table " + table.description() + '.';
        // A new destination lacks what the source does not show to the login.
        const auto leadsNowhere
            = [&](const SnapshotRelationship &key) { return sourceGraph.isUnreadable(key.referenced); };
        auto sourceKeys = sourceGraph.parentsByTable.value(table);
        auto destinationKeys = destinationGraph.parentsByTable.value(table);
        sourceKeys.removeIf(leadsNowhere);
        destinationKeys.removeIf(leadsNowhere);
        if (!allHaveCounterparts(sourceKeys, destinationKeys) || !allHaveCounterparts(destinationKeys, sourceKeys))
            issues << "Foreign-key relationships differ for " + table.description() + '.';
    }
    std::ranges::sort(issues,
                      [](const QString &one, const QString &other) { return compareCodePoints(one, other) < 0; });
    return issues;
}

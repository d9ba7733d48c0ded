#include "snapshot/copy/planning/SchemaRelationshipGraph.h"

#include <set>

namespace {

using RelationshipsByTable = QHash<SnapshotTableID, QList<SnapshotRelationship>>;

bool comesFirstInKey(const ForeignKeyInfo &a, const ForeignKeyInfo &b)
{
    return a.position != b.position ? a.position < b.position : compareCodePoints(a.sourceColumn, b.sourceColumn) < 0;
}

bool comesFirstInGraph(const SnapshotRelationship &a, const SnapshotRelationship &b)
{
    const auto byTables = std::tie(a.source, a.referenced) <=> std::tie(b.source, b.referenced);
    return byTables != 0 ? byTables < 0 : compareCodePoints(a.name, b.name) < 0;
}

/// The tables not yet seen that `start` leads to, each after all that were reached through it. Without recursion,
/// since a chain of keys may be longer than the stack.
QList<SnapshotTableID> depthFirst(const SnapshotTableID &start, const RelationshipsByTable &edges,
                                  SnapshotTableID SnapshotRelationship::*otherEnd, QSet<SnapshotTableID> &seen)
{
    QList<SnapshotTableID> finished;
    QList<std::pair<SnapshotTableID, QList<SnapshotRelationship>>> path;
    const auto enter = [&](const SnapshotTableID &table) {
        if (seen.contains(table))
            return;
        seen.insert(table);
        path.append({ table, edges.value(table) });
    };
    enter(start);
    while (!path.isEmpty()) {
        if (path.last().second.isEmpty())
            finished.append(path.takeLast().first);
        else
            enter(path.last().second.takeLast().*otherEnd);
    }
    return finished;
}

}

bool SnapshotRelationship::joinsLike(const SnapshotRelationship &other) const
{
    return source == other.source && referenced == other.referenced && sourceColumns == other.sourceColumns
        && referencedColumns == other.referencedColumns;
}

SchemaRelationshipGraph::SchemaRelationshipGraph(const SchemaInfo &schema)
{
    QList<TableInfo> ordinary = schema.tables();
    ordinary.removeIf([](const TableInfo &table) { return table.kind != SchemaTableKind::table; });
    addTables(ordinary);

    QList<SnapshotRelationship> all;
    for (const TableInfo &table : std::as_const(tables))
        all += relationshipsOf(table);
    for (const TableInfo &table : std::as_const(ordinary)) {
        if (!m_rootsByPartition.contains(snapshotTableID(table)))
            continue;
        for (const SnapshotRelationship &key : relationshipsOf(table)) {
            if (std::ranges::none_of(all, [&](const SnapshotRelationship &known) { return known.joinsLike(key); }))
                all.append(key);
        }
    }
    std::ranges::stable_sort(all, comesFirstInGraph);
    setRelationships(std::move(all));
}

void SchemaRelationshipGraph::addTables(const QList<TableInfo> &ordinary)
{
    for (const TableInfo &table : ordinary) {
        if (!tables.contains(snapshotTableID(table)))
            tables.insert(snapshotTableID(table), table);
    }
    for (const TableInfo &table : ordinary) {
        if (!table.partitionRoot)
            continue;
        const SnapshotTableID root { table.partitionRoot->first, table.partitionRoot->second };
        if (!tables.value(root).primaryKeyColumns().isEmpty()) {
            m_rootsByPartition.insert(snapshotTableID(table), root);
            tables.remove(snapshotTableID(table));
        }
    }
}

QList<SnapshotRelationship> SchemaRelationshipGraph::relationshipsOf(const TableInfo &table) const
{
    QMap<QString, QList<ForeignKeyInfo>> pairsByName;
    for (const ForeignKeyInfo &pair : table.foreignKeys) {
        if (!pair.isInherited)
            pairsByName[pair.name].append(pair);
    }
    QList<SnapshotRelationship> found;
    for (QList<ForeignKeyInfo> &pairs : pairsByName) {
        std::ranges::sort(pairs, comesFirstInKey);
        const ForeignKeyInfo first = pairs.first();
        SnapshotRelationship key {
            .name = first.name,
            .source = nodeOf(snapshotTableID(table)),
            .referenced = nodeOf({ first.referencedSchema.value_or(table.schema), first.referencedTable }),
            .onDelete = first.onDelete,
            .onUpdate = first.onUpdate,
        };
        for (const ForeignKeyInfo &pair : pairs) {
            key.sourceColumns.append(pair.sourceColumn);
            key.referencedColumns.append(pair.referencedColumn);
        }
        if (tables.contains(key.referenced))
            found.append(key);
    }
    return found;
}

void SchemaRelationshipGraph::setRelationships(QList<SnapshotRelationship> all)
{
    relationships = std::move(all);
    parentsByTable.clear();
    childrenByTable.clear();
    for (const SnapshotRelationship &relationship : std::as_const(relationships)) {
        parentsByTable[relationship.source].append(relationship);
        childrenByTable[relationship.referenced].append(relationship);
    }
}

SchemaRelationshipGraph SchemaRelationshipGraph::keepingOnly(const QList<SnapshotRelationship> &kept) const
{
    SchemaRelationshipGraph graph = *this;
    graph.setRelationships(kept);
    return graph;
}

SchemaRelationshipGraph SchemaRelationshipGraph::keepingKeyColumns() const
{
    SchemaRelationshipGraph graph = *this;
    for (TableInfo &table : graph.tables) {
        QStringList keys = table.primaryKeyColumns();
        if (keys.isEmpty())
            continue;
        for (const SnapshotRelationship &key : parentsByTable.value(snapshotTableID(table)))
            keys += key.sourceColumns;
        for (const SnapshotRelationship &key : childrenByTable.value(snapshotTableID(table)))
            keys += key.referencedColumns;
        table.columns.removeIf([&keys](const ColumnDefinition &column) { return !keys.contains(column.name); });
    }
    return graph;
}

bool SchemaRelationshipGraph::isUnreadable(const SnapshotTableID &table) const
{
    const auto found = tables.find(table);
    return found != tables.end() && found->columns.isEmpty();
}

std::optional<QList<SnapshotTableID>>
SchemaRelationshipGraph::topologicalOrder(const QSet<SnapshotTableID> &wanted) const
{
    QHash<SnapshotTableID, int> missingParents;
    for (const SnapshotTableID &table : wanted)
        missingParents.insert(table, 0);
    for (const SnapshotRelationship &relationship : relationships) {
        if (missingParents.contains(relationship.source) && missingParents.contains(relationship.referenced))
            ++missingParents[relationship.source];
    }
    std::set<SnapshotTableID> ready;
    for (const SnapshotTableID &table : wanted) {
        if (missingParents[table] == 0)
            ready.insert(table);
    }
    QList<SnapshotTableID> order;
    while (!ready.empty()) {
        order.append(ready.extract(ready.begin()).value());
        for (const SnapshotRelationship &relationship : childrenByTable.value(order.last())) {
            if (missingParents.contains(relationship.source) && --missingParents[relationship.source] == 0)
                ready.insert(relationship.source);
        }
    }
    return order.size() == missingParents.size() ? std::optional(order) : std::nullopt;
}

/// Kosaraju's algorithm.
QList<QList<SnapshotTableID>> SchemaRelationshipGraph::stronglyConnectedComponents() const
{
    QSet<SnapshotTableID> seen;
    QList<SnapshotTableID> finished;
    for (const SnapshotTableID &table : tables.keys())
        finished += depthFirst(table, parentsByTable, &SnapshotRelationship::referenced, seen);

    seen.clear();
    QMap<SnapshotTableID, QList<SnapshotTableID>> componentsByFirst;
    while (!finished.isEmpty()) {
        auto component = depthFirst(finished.takeLast(), childrenByTable, &SnapshotRelationship::source, seen);
        std::ranges::sort(component);
        if (!component.isEmpty())
            componentsByFirst.insert(component.first(), component);
    }
    return componentsByFirst.values();
}

QList<QList<SnapshotTableID>> SchemaRelationshipGraph::cyclicComponents() const
{
    auto components = stronglyConnectedComponents();
    components.removeIf([this](const QList<SnapshotTableID> &component) {
        return component.size() == 1
            && std::ranges::none_of(parentsByTable.value(component.first()), &SnapshotRelationship::isSelfReference);
    });
    return components;
}

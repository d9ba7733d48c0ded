#include "snapshot/copy/planning/writing/InsertionOrder.h"

#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

namespace {

QList<SnapshotTableID> tablesParentsFirst(const SchemaRelationshipGraph &graph, const SnapshotRowsByTable &rows)
{
    QList<SnapshotRelationship> used = graph.relationships;
    used.removeIf([&rows](const SnapshotRelationship &key) {
        const auto isEmpty = [&key](const SnapshotRow &row) { return row.hasNullIn(key.sourceColumns); };
        return key.isSelfReference() || std::ranges::all_of(rows.value(key.source), isEmpty);
    });
    const SchemaRelationshipGraph usedGraph = graph.keepingOnly(used);
    if (const auto order = usedGraph.topologicalOrder({ rows.keyBegin(), rows.keyEnd() }))
        return *order;
    QList<SnapshotTableID> cyclic;
    for (const QList<SnapshotTableID> &component : usedGraph.cyclicComponents())
        cyclic += component;
    throw LocalSnapshotExecutionError::cyclicReferences(cyclic);
}

/// As the server compares it.
QByteArray keyOf(const SnapshotRow &row, const QStringList &columns, const QList<bool> &ignoresCase)
{
    QByteArray key;
    for (qsizetype place = 0; place < columns.size(); ++place) {
        const QByteArray part = row.key({ columns[place] });
        key += ignoresCase[place] ? QString::fromUtf8(part).toLower().toUtf8() : part;
    }
    return key;
}

QList<SnapshotRow> rowsParentsFirst(const TableInfo &table, const QList<SnapshotRow> &rows,
                                    const QList<SnapshotRelationship> &selfReferences)
{
    QList<QList<qsizetype>> children(rows.size());
    QList<int> missingParents(rows.size());
    for (const SnapshotRelationship &reference : selfReferences) {
        QList<bool> ignoresCase;
        for (const QString &name : reference.referencedColumns)
            ignoresCase.append(table.column(name) && SnapshotColumnType(*table.column(name)).ignoresCase);
        QHash<QByteArray, qsizetype> rowsByKey;
        for (qsizetype row = 0; row < rows.size(); ++row) {
            if (!rows[row].hasNullIn(reference.referencedColumns))
                rowsByKey.insert(keyOf(rows[row], reference.referencedColumns, ignoresCase), row);
        }
        for (qsizetype row = 0; row < rows.size(); ++row) {
            // A row that points to itself waits for no other.
            if (const qsizetype parent = rowsByKey.value(keyOf(rows[row], reference.sourceColumns, ignoresCase), row);
                parent != row) {
                children[parent].append(row);
                ++missingParents[row];
            }
        }
    }
    QList<qsizetype> ready;
    for (qsizetype row = 0; row < rows.size(); ++row) {
        if (missingParents[row] == 0)
            ready.append(row);
    }
    QList<SnapshotRow> ordered;
    while (!ready.isEmpty()) {
        const qsizetype row = ready.takeFirst();
        ordered.append(rows[row]);
        for (const qsizetype child : children[row]) {
            if (--missingParents[child] == 0)
                ready.append(child);
        }
    }
    if (ordered.size() < rows.size())
        throw LocalSnapshotExecutionError::cyclicReferences({ selfReferences.first().source });
    return ordered;
}

}

QList<SnapshotTableRows> insertionOrder(const SchemaRelationshipGraph &graph, const SnapshotRowsByTable &rows)
{
    QList<SnapshotTableRows> order;
    for (const SnapshotTableID &table : tablesParentsFirst(graph, rows)) {
        QList<SnapshotRelationship> selfReferences = graph.parentsByTable.value(table);
        selfReferences.removeIf(std::not_fn(&SnapshotRelationship::isSelfReference));
        order.append({ graph.tables[table], rowsParentsFirst(graph.tables[table], rows[table], selfReferences) });
    }
    return order;
}

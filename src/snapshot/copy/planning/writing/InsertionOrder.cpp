#include "snapshot/copy/planning/writing/InsertionOrder.h"

#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

#include <QRegularExpression>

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

/// As the server compares it: in a citext key case does not count, in a numeric one the number of decimals.
QByteArray keyOf(const SnapshotRow &row, const QStringList &columns, const QList<SnapshotColumnType> &referencedTypes)
{
    static const QRegularExpression lastZeros(R"(\.?0*$)");
    if (row.hasNullIn(columns))
        return {};
    QByteArray key;
    for (qsizetype place = 0; place < columns.size(); ++place) {
        const SnapshotColumnType &type = referencedTypes[place];
        if (!type.ignoresCase && !type.is(SnapshotColumnType::numeric)) {
            key += row.key({ columns[place] });
            continue;
        }
        QString text = row.value(columns[place]).description();
        if (type.ignoresCase)
            text = text.toLower();
        else if (text.contains('.'))
            text.remove(lastZeros);
        appendWithLength(key, text.toUtf8());
    }
    return key;
}

QList<SnapshotRow> rowsParentsFirst(const TableInfo &table, const QList<SnapshotRow> &rows,
                                    const QList<SnapshotRelationship> &selfReferences)
{
    QList<QList<qsizetype>> children(rows.size());
    QList<int> missingParents(rows.size());
    for (const SnapshotRelationship &reference : selfReferences) {
        QList<SnapshotColumnType> types;
        for (const QString &name : reference.referencedColumns)
            types.append(SnapshotColumnType(table.column(name) ? *table.column(name) : ColumnDefinition()));
        QHash<QByteArray, qsizetype> rowsByKey;
        for (qsizetype row = 0; row < rows.size(); ++row) {
            if (!rows[row].hasNullIn(reference.referencedColumns))
                rowsByKey.insert(keyOf(rows[row], reference.referencedColumns, types), row);
        }
        for (qsizetype row = 0; row < rows.size(); ++row) {
            // A row that points to itself waits for no other.
            if (const qsizetype parent = rowsByKey.value(keyOf(rows[row], reference.sourceColumns, types), row);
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

#pragma once

#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/planning/SnapshotRow.h"

struct SnapshotTableRows {
    TableInfo table;
    QList<SnapshotRow> rows;
};

/// Every table after those that its rows point to, and within a table every row after those that it points to. Keys
/// that no row uses do not count: real schemas are full of cycles through empty keys. Throws `cyclicReferences`.
QList<SnapshotTableRows> insertionOrder(const SchemaRelationshipGraph &graph, const SnapshotRowsByTable &rows);

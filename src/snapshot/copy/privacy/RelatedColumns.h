#pragma once

#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/privacy/SnapshotColumnID.h"

/// A column of a foreign key and the one that it points to.
struct RelatedColumns {
    SnapshotColumnID source;
    SnapshotColumnID referenced;
};

/// In the order of the relationships.
QList<RelatedColumns> relatedColumns(const QList<SnapshotRelationship> &relationships);
/// Only the pairs that have both ends in these tables.
QList<RelatedColumns> relatedColumns(const QList<SnapshotRelationship> &relationships,
                                     const QSet<SnapshotTableID> &tables);

/// With those that foreign keys join to them, directly or not.
QSet<SnapshotColumnID> withRelated(QSet<SnapshotColumnID> columns, const QList<RelatedColumns> &pairs);

/// The columns of its table from which the server computes a generated column; none for any other.
QStringList columnsComputedFrom(const TableInfo &table, const ColumnDefinition &column);

/// What a check of some columns, as the server tells it, holds one of them against: "f" and "m" in `sex IN ('f', 'm')`.
QStringList textsComparedWith(const ColumnDefinition &column, const QStringList &columns, const QString &check);

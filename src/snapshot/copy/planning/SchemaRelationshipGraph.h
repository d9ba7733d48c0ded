#pragma once

#include "model/SchemaInfo.h"
#include "model/SnapshotRoot.h"

#include <QHash>
#include <QMap>
#include <QSet>

inline SnapshotTableID snapshotTableID(const TableInfo &table) { return { table.schema, table.name }; }

/// One foreign key, leading from the child table to the parent.
struct SnapshotRelationship {
    QString name;
    SnapshotTableID source;
    SnapshotTableID referenced;
    QStringList sourceColumns;
    QStringList referencedColumns;
    QString onDelete;
    QString onUpdate;

    QString id() const { return source.description() + ':' + name + ':' + sourceColumns.join(','); }
    bool isSelfReference() const { return source == referenced; }
    /// Whether both join the same columns, whatever their names and actions.
    bool joinsLike(const SnapshotRelationship &other) const;

    bool operator==(const SnapshotRelationship &) const = default;
};

/// The ordinary tables of a database and the foreign keys between them. A partitioned table with a primary key stands
/// for all its partitions, and has their keys.
class SchemaRelationshipGraph {
public:
    SchemaRelationshipGraph() = default;
    explicit SchemaRelationshipGraph(const SchemaInfo &schema);

    /// The same tables with some of the relationships.
    SchemaRelationshipGraph keepingOnly(const QList<SnapshotRelationship> &kept) const;

    /// The same, but of each table that has a primary key only the columns of keys.
    SchemaRelationshipGraph keepingKeyColumns() const;

    /// The login may not read it. Such a table has no columns here, only its foreign keys.
    bool isUnreadable(const SnapshotTableID &table) const;

    /// The table itself, or the partitioned table that stands for it.
    SnapshotTableID nodeOf(const SnapshotTableID &table) const { return m_rootsByPartition.value(table, table); }

    /// Every table after those that it references, and otherwise ascending. Nothing when some of them form a cycle; a
    /// self-reference is one.
    std::optional<QList<SnapshotTableID>> topologicalOrder(const QSet<SnapshotTableID> &wanted) const;
    /// The groups of tables that lie on a common cycle, all sorted.
    QList<QList<SnapshotTableID>> cyclicComponents() const;

    QMap<SnapshotTableID, TableInfo> tables;
    /// Sorted by child, parent and name.
    QList<SnapshotRelationship> relationships;
    QHash<SnapshotTableID, QList<SnapshotRelationship>> parentsByTable;
    QHash<SnapshotTableID, QList<SnapshotRelationship>> childrenByTable;

private:
    void addTables(const QList<TableInfo> &ordinary);
    QList<SnapshotRelationship> relationshipsOf(const TableInfo &table) const;
    void setRelationships(QList<SnapshotRelationship> all);
    QList<QList<SnapshotTableID>> stronglyConnectedComponents() const;

    QHash<SnapshotTableID, SnapshotTableID> m_rootsByPartition;
};

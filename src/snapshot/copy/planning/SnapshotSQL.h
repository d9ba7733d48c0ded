#pragma once

#include "model/SchemaInfo.h"
#include "model/SnapshotRoot.h"
#include "model/result/QueryResult.h"

#include <QSet>

// The statements that read a snapshot's rows from one PostgreSQL database and write them to another.

/// Many searches in the same columns. Each group has a value for every column, and none is NULL.
struct SnapshotLookups {
    QStringList columns;
    QList<QList<DatabaseValue>> groups;
};

/// The first column of an answer to lookups: the number of the group that a row belongs to.
inline constexpr QLatin1StringView snapshotGroupColumn("__brindle_snapshot_group_71c9");

QString sqlTableName(const SnapshotTableID &table);
QString sqlIdentifier(const QString &name);
/// Without a cast, so that it takes the type of the column that it meets.
QString sqlLiteral(const DatabaseValue &value);

QString selectSQL(const TableInfo &table, const QList<SnapshotPredicate> &predicates, qint64 limit);
/// The schema and the name of each table in which such rows really lie, of this one and those that INHERIT from it.
QString heirsHoldingSQL(const TableInfo &table, const QList<SnapshotPredicate> &predicates);
/// The schema and the name of each table whose policies may hide rows from the login.
QString restrictedTablesSQL();
/// The `oid` of each table that the login may not read, without the server's own and those of extensions.
QString unreadableTablesSQL();
/// Of an answer that holds a schema and a name in each row.
QSet<SnapshotTableID> tablesIn(const QueryResult &answer);
/// Reads the table once for all groups, and so cannot limit each.
QString lookupSQL(const TableInfo &table, const SnapshotLookups &lookups, qint64 totalLimit);
/// Gives the first rows of each group in the order of the primary key, and for that reads the table once a group.
QString batchSelectSQL(const TableInfo &table, const SnapshotLookups &lookups, qint64 groupLimit, qint64 totalLimit);

/// All but those that the server computes.
QList<ColumnDefinition> insertableColumns(const TableInfo &table);
/// Each row has a value for every column. Throws for a floating-point number that is not finite.
QString insertSQL(const SnapshotTableID &table, const QList<ColumnDefinition> &columns,
                  const QList<QList<DatabaseValue>> &rows);

bool drawsFromSequence(const ColumnDefinition &column);
/// Moves the column's sequence past the values that the column holds. Never back: other tables may share it.
QString sequenceResetSQL(const SnapshotTableID &table, const ColumnDefinition &column);

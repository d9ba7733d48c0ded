#pragma once

#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/planning/writing/InsertionOrder.h"
#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include <stop_token>

class DatabaseError;
class PostgreSQLEngine;

/// Fills empty tables with sanitized rows, in one transaction.
class SnapshotWriter {
public:
    /// `schema` is the destination's, and has every table that is to be written.
    SnapshotWriter(PostgreSQLEngine &destination, const SchemaInfo &schema, const SnapshotSanitizer &sanitizer,
                   int batchSize, std::stop_token stop)
        : m_engine(destination),
          m_schema(schema),
          m_sanitizer(sanitizer),
          m_batchSize(std::max(batchSize, 1)),
          m_stop(std::move(stop))
    {
    }

    /// Blocks.
    void write(const QList<SnapshotTableRows> &tables);

private:
    struct Constraint {
        QStringList columns;
        /// A statement; empty where it cannot be dropped alone.
        QString dropping;
        /// Of a check, its definition.
        QString check;
    };

    void run(const QStringList &statements);
    void lockEmpty(const SnapshotTableID &table);
    void liftForcedPolicies(const SnapshotTableID &table);
    void fill(const QList<SnapshotTableRows> &tables);
    void insertPastRefusals(const TableInfo &table, const QList<SnapshotRow> &rows);
    Constraint refusingConstraint(const TableInfo &table, const QList<SnapshotRow> &rows,
                                  const QList<ColumnDefinition> &sanitizedColumns,
                                  const QMap<QString, Constraint> &constraints, const DatabaseError &error);
    QStringList columnsQuotedIn(const QString &message, const TableInfo &table, const QList<SnapshotRow> &rows,
                                const QList<ColumnDefinition> &sanitizedColumns) const;
    void insert(const SnapshotTableID &table, const QList<ColumnDefinition> &columns,
                const QList<SnapshotSanitizer::Substitution> &substitutions, const QList<SnapshotRow> &rows);
    /// By name. Those of a domain are about the columns that have its type.
    QMap<QString, Constraint> constraintsOf(const SnapshotTableID &table);
    void resetSequences(const SnapshotTableID &table);

    PostgreSQLEngine &m_engine;
    const SchemaInfo &m_schema;
    const SnapshotSanitizer &m_sanitizer;
    const int m_batchSize;
    const std::stop_token m_stop;
    QList<SubstituteRefusal> m_refusals;
    /// What puts the tables back as they were, once they are full.
    QStringList m_closing { "SET CONSTRAINTS ALL IMMEDIATE" };
};

#pragma once

#include "snapshot/copy/planning/writing/InsertionOrder.h"
#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include <stop_token>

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
    void run(const QStringList &statements);
    void lockEmpty(const SnapshotTableID &table);
    void liftForcedPolicies(const SnapshotTableID &table);
    void fill(const QList<SnapshotTableRows> &tables);
    void insert(const TableInfo &table, const QList<SnapshotRow> &rows);
    /// The columns of each CHECK, by its name. Those of a domain are about the columns that have its type.
    QMap<QString, QStringList> checkedColumns(const SnapshotTableID &table);
    void resetSequences(const SnapshotTableID &table);

    PostgreSQLEngine &m_engine;
    const SchemaInfo &m_schema;
    const SnapshotSanitizer &m_sanitizer;
    const int m_batchSize;
    const std::stop_token m_stop;
    /// What puts the tables back as they were, once they are full.
    QStringList m_closing { "SET CONSTRAINTS ALL IMMEDIATE" };
};

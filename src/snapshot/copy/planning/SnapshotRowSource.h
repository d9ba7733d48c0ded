#pragma once

#include "model/result/QueryResult.h"
#include "snapshot/copy/planning/SnapshotRow.h"
#include "snapshot/copy/planning/SnapshotSQL.h"

#include <stop_token>

class PostgreSQLEngine;

/// Reads the rows of a snapshot in the transaction that the caller has opened, so that all come from one state of the
/// database. Its calls block, so they do not belong on the main thread.
class SnapshotRowSource {
public:
    static constexpr int defaultBatchSize = 256;

    explicit SnapshotRowSource(PostgreSQLEngine &engine, int batchSize = defaultBatchSize)
        : m_engine(engine),
          m_batchSize(std::max(batchSize, 1))
    {
    }

    QList<SnapshotRow> fetchRows(const TableInfo &table, const QList<SnapshotPredicate> &predicates, qint64 limit,
                                 const std::stop_token &stop) const;
    /// A table also shows the rows of those that INHERIT from it, which the other calls leave out. These have such rows.
    QSet<SnapshotTableID> fetchHeirsHolding(const TableInfo &table, const QList<SnapshotPredicate> &predicates,
                                            const std::stop_token &stop) const;
    /// Those whose policies may hide rows from this login.
    QSet<SnapshotTableID> fetchRestrictedTables(const std::stop_token &stop) const;
    /// One list for each group of the lookups. One that reaches `groupLimit` holds its first rows in the order of the primary
    /// key. Once `totalLimit` rows have come, the rest is missing.
    QList<QList<SnapshotRow>> fetchRowBatches(const TableInfo &table, const SnapshotLookups &lookups,
                                              std::optional<qint64> groupLimit, qint64 totalLimit,
                                              const std::stop_token &stop) const;

private:
    QueryResult fetchBatch(const TableInfo &table, const SnapshotLookups &batch, std::optional<qint64> groupLimit,
                           qint64 totalLimit, const std::stop_token &stop) const;
    QueryResult read(const TableInfo &table, const QString &sql, const std::stop_token &stop) const;

    PostgreSQLEngine &m_engine;
    const int m_batchSize;
};

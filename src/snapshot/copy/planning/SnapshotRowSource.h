#pragma once

#include "model/result/QueryResult.h"
#include "snapshot/copy/planning/SnapshotRow.h"
#include "snapshot/copy/planning/SnapshotSQL.h"

#include <QFuture>
#include <stop_token>

class PostgreSQLEngine;
class SQLDatabaseEngine;

/// Reads the rows of a snapshot. Its calls block, so they do not belong on the main thread.
class SnapshotRowSource {
public:
    static constexpr int defaultBatchSize = 256;

    virtual ~SnapshotRowSource() = default;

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

protected:
    explicit SnapshotRowSource(int batchSize) : m_batchSize(std::max(batchSize, 1)) { }

private:
    QueryResult fetchBatch(const TableInfo &table, const SnapshotLookups &batch, std::optional<qint64> groupLimit,
                           qint64 totalLimit, const std::stop_token &stop) const;
    QueryResult read(const TableInfo &table, const QString &sql, const std::stop_token &stop) const;
    virtual QFuture<QueryResult> query(const QString &sql, const std::stop_token &stop) const = 0;

    int m_batchSize;
};

/// Each query in a read-only transaction of its own, so that the user's session can be shared. PostgreSQL only.
class SQLSnapshotRowSource final : public SnapshotRowSource {
public:
    explicit SQLSnapshotRowSource(std::shared_ptr<SQLDatabaseEngine> engine, int batchSize = defaultBatchSize)
        : SnapshotRowSource(batchSize),
          m_engine(std::move(engine))
    {
    }

private:
    QFuture<QueryResult> query(const QString &sql, const std::stop_token &stop) const override;

    std::shared_ptr<SQLDatabaseEngine> m_engine;
};

/// All queries in the transaction that the caller has opened, so that they see one state of the database.
class PostgreSQLSnapshotTransactionSource final : public SnapshotRowSource {
public:
    explicit PostgreSQLSnapshotTransactionSource(std::shared_ptr<PostgreSQLEngine> engine)
        : SnapshotRowSource(defaultBatchSize),
          m_engine(std::move(engine))
    {
    }

private:
    QFuture<QueryResult> query(const QString &sql, const std::stop_token &stop) const override;

    std::shared_ptr<PostgreSQLEngine> m_engine;
};

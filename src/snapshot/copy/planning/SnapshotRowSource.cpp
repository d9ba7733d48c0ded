#include "snapshot/copy/planning/SnapshotRowSource.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/LocalSnapshotPlan.h"
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"

namespace {

constexpr auto queryCanceled = "57014";

QList<SnapshotRow> rowsOf(const QueryResult &result)
{
    const auto answer = std::make_shared<SnapshotRow::Answer>(SnapshotRow::Answer { .rows = result.rows });
    for (const ColumnInfo &column : result.columns) {
        if (answer->columnsByName.contains(column.name))
            throw DatabaseError::unsupportedOperation("Snapshot source returned the column " + column.name + " twice");
        answer->columnsByName.insert(column.name, column.position);
    }
    QList<SnapshotRow> rows;
    rows.reserve(result.rows->count());
    for (qsizetype row = 0; row < result.rows->count(); ++row)
        rows.emplaceBack(answer, row);
    return rows;
}

}

QList<SnapshotRow> SnapshotRowSource::fetchRows(const TableInfo &table, const QList<SnapshotPredicate> &predicates,
                                                qint64 limit, const std::stop_token &stop) const
{
    return rowsOf(read(table, selectSQL(table, predicates, limit), stop));
}

QSet<SnapshotTableID> SnapshotRowSource::fetchHeirsHolding(const TableInfo &table,
                                                           const QList<SnapshotPredicate> &predicates,
                                                           const std::stop_token &stop) const
{
    return tablesIn(read(table, heirsHoldingSQL(table, predicates), stop));
}

QSet<SnapshotTableID> SnapshotRowSource::fetchRestrictedTables(const std::stop_token &stop) const
{
    return tablesIn(blockFor(m_engine.queryPreservingNumerics(restrictedTablesSQL(), stop)));
}

QList<QList<SnapshotRow>> SnapshotRowSource::fetchRowBatches(const TableInfo &table, const SnapshotLookups &lookups,
                                                             std::optional<qint64> groupLimit, qint64 totalLimit,
                                                             const std::stop_token &stop) const
{
    QList<QList<SnapshotRow>> rowsByGroup(lookups.groups.size());
    for (qsizetype start = 0; start < lookups.groups.size() && totalLimit > 0; start += m_batchSize) {
        const SnapshotLookups batch { lookups.columns, lookups.groups.mid(start, m_batchSize) };
        const QList<SnapshotRow> rows = rowsOf(fetchBatch(table, batch, groupLimit, totalLimit, stop));
        const QString groupColumn = snapshotGroupColumn;
        for (const SnapshotRow &row : rows) {
            const DatabaseValue group = row.value(groupColumn);
            if (group.kind() != DatabaseValue::Kind::integer
                || quint64(group.asInteger()) >= quint64(batch.groups.size()))
                throw DatabaseError::unsupportedOperation("Snapshot source returned a row that was not asked for");
            rowsByGroup[start + group.asInteger()].append(row);
        }
        totalLimit -= rows.size();
    }
    return rowsByGroup;
}

/// Where all groups together stay below the limit of one, none needs limiting, and the cheap question was enough.
QueryResult SnapshotRowSource::fetchBatch(const TableInfo &table, const SnapshotLookups &batch,
                                          std::optional<qint64> groupLimit, qint64 totalLimit,
                                          const std::stop_token &stop) const
{
    const qint64 limit = std::min(groupLimit.value_or(totalLimit), totalLimit);
    const QueryResult together = read(table, lookupSQL(table, batch, limit), stop);
    if (together.rows->count() != groupLimit)
        return together;
    return read(table, batchSelectSQL(table, batch, *groupLimit, totalLimit), stop);
}

QueryResult SnapshotRowSource::read(const TableInfo &table, const QString &sql, const std::stop_token &stop) const
{
    try {
        return blockFor(m_engine.queryPreservingNumerics(sql, stop));
    } catch (const DatabaseError &error) {
        if (error.sqlState() == queryCanceled && !stop.stop_requested())
            throw LocalSnapshotPlanningError::sourceTooSlow(snapshotTableID(table));
        // Of a time limit or a lock, the server does not say which table it met.
        if (error.kind() == DatabaseError::Kind::queryFailed)
            throw LocalSnapshotPlanningError::sourceUnreadable(snapshotTableID(table), error.detail());
        throw;
    }
}

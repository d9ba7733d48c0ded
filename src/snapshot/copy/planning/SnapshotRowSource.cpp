#include "snapshot/copy/planning/SnapshotRowSource.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/LocalSnapshotPlan.h"
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"

namespace {

void appendRows(QList<SnapshotRow> &rows, const QueryResult &result)
{
    const auto answer = std::make_shared<SnapshotRow::Answer>(SnapshotRow::Answer { .rows = result.rows });
    for (const ColumnInfo &column : result.columns) {
        if (answer->columnsByName.contains(column.name))
            throw DatabaseError::unsupportedOperation("Snapshot source returned the column " + column.name + " twice");
        answer->columnsByName.insert(column.name, column.position);
    }
    rows.reserve(rows.size() + result.rows->count());
    for (qsizetype row = 0; row < result.rows->count(); ++row)
        rows.emplaceBack(answer, row);
}

QList<SnapshotRow> rowsOf(const QList<QueryResult> &portions)
{
    QList<SnapshotRow> rows;
    for (const QueryResult &portion : portions)
        appendRows(rows, portion);
    return rows;
}

QSet<SnapshotTableID> tablesIn(const QList<QueryResult> &portions)
{
    QSet<SnapshotTableID> tables;
    for (const QueryResult &portion : portions)
        tables += tablesIn(portion);
    return tables;
}

/// How many rows like these make a portion that arrives in good time.
qsizetype nextPortion(const QueryResult &last)
{
    constexpr qint64 portionSize = 4'000'000;
    constexpr qsizetype mostRows = 10'000;
    const QList<SnapshotRow> rows = rowsOf({ last });
    qint64 size = 1;
    for (const SnapshotRow &row : rows)
        size += row.size();
    return std::clamp<qsizetype>(portionSize * rows.size() / size, 1, mostRows);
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
    return tablesIn(query(restrictedTablesSQL(), stop));
}

QList<QList<SnapshotRow>> SnapshotRowSource::fetchRowBatches(const TableInfo &table, const SnapshotLookups &lookups,
                                                             std::optional<qint64> groupLimit, qint64 totalLimit,
                                                             const std::stop_token &stop) const
{
    QList<QList<SnapshotRow>> rowsByGroup(lookups.groups.size());
    for (qsizetype start = 0; start < lookups.groups.size() && totalLimit > 0; start += m_batchSize) {
        const SnapshotLookups batch { lookups.columns, lookups.groups.mid(start, m_batchSize) };
        const QList<SnapshotRow> rows = fetchBatch(table, batch, groupLimit, totalLimit, stop);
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
QList<SnapshotRow> SnapshotRowSource::fetchBatch(const TableInfo &table, const SnapshotLookups &batch,
                                                 std::optional<qint64> groupLimit, qint64 totalLimit,
                                                 const std::stop_token &stop) const
{
    const qint64 limit = std::min(groupLimit.value_or(totalLimit), totalLimit);
    const QList<SnapshotRow> together = rowsOf(read(table, lookupSQL(table, batch, limit), stop));
    if (together.size() != groupLimit)
        return together;
    return rowsOf(read(table, batchSelectSQL(table, batch, *groupLimit, totalLimit), stop));
}

SnapshotRowSource::Portions SnapshotRowSource::read(const TableInfo &table, const QString &sql,
                                                    const std::stop_token &stop) const
{
    try {
        return query(sql, stop);
    } catch (const DatabaseError &error) {
        // Of a time limit or a lock, the server does not say which table it met.
        if (error.kind() == DatabaseError::Kind::queryFailed)
            throw LocalSnapshotPlanningError::sourceUnreadable(snapshotTableID(table), error.detail());
        throw;
    }
}

QList<QueryResult> SQLSnapshotRowSource::query(const QString &sql, const std::stop_token &stop) const
{
    auto *engine = dynamic_cast<PostgreSQLEngine *>(m_engine.get());
    if (!engine)
        throw DatabaseError::unsupportedOperation("Local Snapshot planning currently supports PostgreSQL only");
    return { blockFor(engine->executeReadOnlyPreservingNumerics(sql, stop)) };
}

QList<QueryResult> PostgreSQLSnapshotTransactionSource::query(const QString &sql, const std::stop_token &stop) const
{
    // All rows are wanted, so the server shall not prefer a plan that only starts quickly.
    blockFor(m_engine->executeCommand("SET LOCAL cursor_tuple_fraction = 1; CLOSE ALL; "
                                      "DECLARE snapshot_rows NO SCROLL CURSOR FOR "
                                          + sql,
                                      stop));
    QList<QueryResult> portions;
    // The first tells how large the rows are.
    for (qsizetype wanted = 10; portions.isEmpty() || portions.last().rows->count() == wanted;) {
        if (!portions.isEmpty())
            wanted = nextPortion(portions.last());
        portions.append(blockFor(
            m_engine->queryPreservingNumerics("FETCH " + QString::number(wanted) + " FROM snapshot_rows", stop)));
    }
    return portions;
}

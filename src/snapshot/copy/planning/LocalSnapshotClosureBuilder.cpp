/*
 * Gathers, from a few root rows, the rows a snapshot has to hold. `build` checks the roots and
 * policies, then hands them to a `Walk` that lives for that one call. The walk follows foreign
 * keys from parent to child until no new row turns up, then starts again from everything it has
 * found and follows them from child to parent. Each step turns the rows in hand into distinct
 * keys, fetches the rows at the other end in batches, and passes them to `select`, which drops
 * known rows, counts the rest against the budget and queues them for a later step.
 */
#include "snapshot/copy/planning/LocalSnapshotClosureBuilder.h"

#include "platform/waiting/Stopping.h"
#include "snapshot/copy/planning/Padding.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

#include <QRegularExpression>
#include <set>

namespace {

using PolicyKind = SnapshotRelationshipPolicy::Kind;

/// What tells the rows of a table apart.
QStringList identityColumns(const TableInfo &table)
{
    // Without a primary key the whole row is its identity, so two equal rows count as one.
    QStringList columns = table.primaryKeyColumns();
    if (columns.isEmpty()) {
        for (const ColumnDefinition &column : table.columns)
            columns.append(column.name);
    }
    return columns;
}

bool insertNew(QSet<QByteArray> &keys, const QByteArray &key)
{
    // `QSet::insert` does not tell whether the key was there before, but the size does.
    const qsizetype countBefore = keys.size();
    keys.insert(key);
    return keys.size() > countBefore;
}

/// The other end of a foreign key.
struct KeyTarget {
    // References only, so both must outlive the call to `newKeys` for which this is built.
    const TableInfo &table;
    const QStringList &columns;
};

/// A numeric(10,2) key writes 5.00, which the server does not take for an integer column. Nothing where none equals it.
std::optional<DatabaseValue> asInteger(const DatabaseValue &number)
{
    // 5.00 becomes 5. 5.50 stays as it is, since the zeros must run from the point to the end, and
    // `toLongLong` then refuses it, as it does a number beyond 64 bits.
    static const QRegularExpression noFraction(R"(\.0*$)");
    bool isInteger = false;
    const qint64 value = number.description().remove(noFraction).toLongLong(&isInteger);
    return isInteger ? std::optional(DatabaseValue::integer(value)) : std::nullopt;
}

/// The values of these columns, one group for each key that is new. A key with a NULL leads nowhere.
QList<QList<DatabaseValue>> newKeys(const TableInfo &table, const QList<SnapshotRow> &rows, const QStringList &columns,
                                    const KeyTarget &target, const std::function<bool(const QByteArray &)> &isNew)
{
    // Matched by place: `columns` and `target.columns` must name the two ends of the key in the
    // same order.
    QList<bool> wantsInteger;
    for (const QString &name : target.columns) {
        const ColumnDefinition *column = target.table.column(name);
        wantsInteger.append(column && SnapshotColumnType(*column).is(SnapshotColumnType::integer));
    }
    QList<QList<DatabaseValue>> groups;
    for (const SnapshotRow &row : rows) {
        // Comes before the row is asked for NULLs, keys or values, so a missing column ends the
        // plan with its name instead of passing for a key that leads nowhere.
        for (const QString &column : columns) {
            if (!row.hasColumn(column))
                throw LocalSnapshotPlanningError::sourceReturnedUnknownColumn(snapshotTableID(table), column);
        }
        // `isNew` also notes the key as asked, so it must run only once for a row, and not for one
        // with a NULL.
        if (row.hasNullIn(columns) || !isNew(row.key(columns)))
            continue;
        QList<DatabaseValue> values;
        for (qsizetype place = 0; place < columns.size(); ++place) {
            // The key above is made from the row's own values. Only what is sent to the server is
            // fitted to the other end.
            std::optional<DatabaseValue> value = row.value(columns[place]);
            if (isPadded(table.column(columns[place])))
                value = withoutPadding(*value);
            else if (wantsInteger.value(place) && value->kind() != DatabaseValue::Kind::integer)
                value = asInteger(*value);
            if (value)
                values.append(*value);
        }
        // A value that has no integer equal leaves the group short. For a key of (5.50, 7) only
        // the 7 is appended, one value for two columns, and the group is dropped, as no row at the
        // other end can match it.
        if (values.size() == columns.size())
            groups.append(values);
    }
    return groups;
}

/// All the way down first, then up. No parent leads down, so every row is followed once in each direction, and a row
/// that is both a parent and a child has been met as a child.
class Walk {
public:
    Walk(const LocalSnapshotClosureBuilder &builder, const SnapshotRelationshipPolicies &policies, std::stop_token stop)
        : m_graph(builder.graph),
          m_source(builder.source),
          m_limits(builder.limits),
          m_policies(policies),
          m_stop(std::move(stop))
    {
    }

    SnapshotSelection from(const QList<SnapshotRoot> &roots)
    {
        // All roots are selected before anything is followed, so a row that two roots share is
        // followed once.
        for (const SnapshotRoot &root : roots)
            selectRoot(tableOf(m_graph.nodeOf(root.table)), root.predicates);
        followAll(m_graph.childrenByTable, &Walk::selectChildren);
        // The walk down has emptied the queue, unless it ran over the budget. Every row found
        // needs its parents, so all are queued again. Parents found from here on are queued too,
        // which brings their own parents but not their children.
        m_unfollowed = m_rows;
        followAll(m_graph.parentsByTable, &Walk::selectParents);
        const QSet<SnapshotTableID> restricted = m_source.fetchRestrictedTables(m_stop);
        // Goes by the tables searched and not by those with rows: a table whose rows are all
        // hidden gives none, and needs the warning most.
        for (const SnapshotTableID &table : std::as_const(m_searched)) {
            if (m_graph.isUnreadable(table))
                m_warnings.insert(SnapshotPlanWarning::tableUnreadable(table));
            else if (restricted.contains(table))
                m_warnings.insert(SnapshotPlanWarning::rowsMayBeHidden(table));
        }
        return { m_rows, { m_warnings.begin(), m_warnings.end() } };
    }

private:
    using Step = void (Walk::*)(const SnapshotRelationship &, const QList<SnapshotRow> &);

    // Does not check: the id must be in the graph. That is why `build` tests the roots and
    // `selectRoot` the heirs.
    const TableInfo &tableOf(const SnapshotTableID &id) const { return *m_graph.tables.constFind(id); }

    void selectRoot(const TableInfo &shownIn, const QList<SnapshotPredicate> &predicates)
    {
        const auto selectFrom = [&](const TableInfo &table) {
            m_searched.insert(snapshotTableID(table));
            // One row more than the budget, so that `select` meets it and reports the budget as
            // passed. With 100,000 that asks for 100,001. `1LL` keeps the sum from overflowing an
            // int.
            const auto rows = m_source.fetchRows(table, predicates, m_limits.maximumTotalRows + 1LL, m_stop);
            select(table, rows);
            return !rows.isEmpty();
        };
        if (selectFrom(shownIn))
            return;
        // Reached only when the table the root names gave no row.
        for (const SnapshotTableID &heir : m_source.fetchHeirsHolding(shownIn, predicates, m_stop)) {
            if (!m_graph.tables.contains(heir))
                throw LocalSnapshotPlanningError::unknownRootTable(heir);
            selectFrom(tableOf(heir));
        }
    }

    void followAll(const QHash<SnapshotTableID, QList<SnapshotRelationship>> &relationships, Step step)
    {
        while (!m_unfollowed.isEmpty()) {
            const SnapshotTableID table = m_unfollowed.firstKey();
            // Taken out before the steps run, since a table that references itself gets new rows
            // queued under the same id meanwhile. Circles come to an end because `select` queues
            // only rows it has not met.
            const QList<SnapshotRow> rows = m_unfollowed.take(table);
            for (const SnapshotRelationship &relationship : relationships.value(table)) {
                throwIfStopped(m_stop);
                // What is still queued stays unfollowed. The selection is then incomplete, and the
                // budget warning says so.
                if (m_isOverBudget)
                    return;
                (this->*step)(relationship, rows);
            }
        }
    }

    void selectChildren(const SnapshotRelationship &relationship, const QList<SnapshotRow> &parents)
    {
        const SnapshotRelationshipPolicy policy
            = m_policies.value(relationship.id(), { PolicyKind::limit, m_limits.defaultChildLimit });
        if (policy.kind == PolicyKind::exclude)
            return;
        // Needed for this step only: going down, a parent row is queued once, and a child that is
        // fetched again is dropped by `select`.
        QSet<QByteArray> asked;
        const auto isNew = [&asked](const QByteArray &key) { return insertNew(asked, key); };
        const SnapshotLookups lookups { relationship.sourceColumns,
                                        newKeys(tableOf(relationship.referenced), parents,
                                                relationship.referencedColumns,
                                                { tableOf(relationship.source), relationship.sourceColumns }, isNew) };
        // One more than the limit shows whether there are more.
        const auto groupLimit = policy.kind == PolicyKind::limit ? std::optional(policy.limit + 1LL) : std::nullopt;
        const TableInfo &table = tableOf(relationship.source);
        QList<SnapshotRow> children;
        for (QList<SnapshotRow> &group : fetch(table, lookups, groupLimit)) {
            // With a limit of 10, 11 rows are asked for. If 11 come, one goes and the warning
            // names 10; if 10 come, nothing was cut. Without a limit the comparison with an empty
            // optional is false.
            if (group.size() == groupLimit) {
                group.removeLast();
                m_warnings.insert(SnapshotPlanWarning::relationshipTruncated(relationship.id(), policy.limit));
            }
            children += group;
        }
        select(table, children);
    }

    void selectParents(const SnapshotRelationship &relationship, const QList<SnapshotRow> &children)
    {
        const TableInfo &table = tableOf(relationship.referenced);
        // Only then can the child's key be compared with the identities already selected, and a
        // parent that is in the snapshot need not be fetched. Other keys rely on `asked` alone,
        // and `select` drops what comes twice.
        const bool leadsToIdentity = relationship.referencedColumns == identityColumns(table);
        const QSet<QByteArray> &selected = m_identities[relationship.referenced];
        // Kept for the whole walk, as children of one table may arrive in several rounds and point
        // to the same parent.
        QSet<QByteArray> &asked = m_askedParents[relationship.id()];
        const auto isNew = [&](const QByteArray &key) {
            return !(leadsToIdentity && selected.contains(key)) && insertNew(asked, key);
        };
        const SnapshotLookups lookups { relationship.referencedColumns,
                                        newKeys(tableOf(relationship.source), children, relationship.sourceColumns,
                                                { table, relationship.referencedColumns }, isNew) };
        QList<SnapshotRow> parents;
        for (const QList<SnapshotRow> &group : fetch(table, lookups, std::nullopt)) {
            parents += group;
            // There is one group for each key asked, so an empty one means that a selected row
            // points to a parent the source did not return.
            if (group.isEmpty())
                m_warnings.insert(SnapshotPlanWarning::parentsHidden(relationship.referenced));
        }
        select(table, parents);
    }

    /// An answer that reaches the total limit passes the budget, even when each group drops a row.
    QList<QList<SnapshotRow>> fetch(const TableInfo &table, const SnapshotLookups &lookups,
                                    std::optional<qint64> groupLimit)
    {
        if (!lookups.groups.isEmpty())
            m_searched.insert(snapshotTableID(table));
        // One empty group for each key, as if nothing had been found. Going up, this also raises
        // the warning about hidden parents.
        if (m_graph.isUnreadable(snapshotTableID(table)))
            return QList<QList<SnapshotRow>>(lookups.groups.size());
        // With a budget of 100 and 3 groups the limit is 106. If each group then drops a row, 103
        // are left, still more than 100. Adding the number of groups only once would leave exactly
        // 100, which passes for a full answer.
        const qint64 totalLimit = m_limits.maximumTotalRows + 2 * lookups.groups.size();
        return m_source.fetchRowBatches(table, lookups, groupLimit, totalLimit, m_stop);
    }

    void select(const TableInfo &table, const QList<SnapshotRow> &rows)
    {
        const SnapshotTableID id = snapshotTableID(table);
        const QStringList columns = identityColumns(table);
        QSet<QByteArray> &identities = m_identities[id];
        QList<SnapshotRow> added;
        for (const SnapshotRow &row : rows) {
            if (!insertNew(identities, row.key(columns)))
                continue;
            // Known rows were skipped above, so exactly the maximum fits without a warning and
            // only a further new row passes it.
            if (m_rowCount == m_limits.maximumTotalRows) {
                m_isOverBudget = true;
                m_warnings.insert(SnapshotPlanWarning::rowBudgetReached(m_limits.maximumTotalRows));
                break;
            }
            ++m_rowCount;
            added.append(row);
        }
        // Returning here keeps `operator[]` from creating an entry for a table without rows.
        if (added.isEmpty())
            return;
        m_rows[id] += added;
        m_unfollowed[id] += added;
        if (table.primaryKeyColumns().isEmpty())
            m_warnings.insert(SnapshotPlanWarning::tableWithoutPrimaryKey(id));
    }

    const SchemaRelationshipGraph &m_graph;
    const SnapshotRowSource &m_source;
    const SnapshotPlanningLimits m_limits;
    const SnapshotRelationshipPolicies m_policies;
    const std::stop_token m_stop;

    SnapshotRowsByTable m_rows;
    SnapshotRowsByTable m_unfollowed;
    /// Also where nothing was found.
    QSet<SnapshotTableID> m_searched;
    // Shared by both directions, so a row found going down is not added again as a parent.
    QHash<SnapshotTableID, QSet<QByteArray>> m_identities;
    /// By the id of the relationship.
    QHash<QString, QSet<QByteArray>> m_askedParents;
    // A set, since many steps can raise the same warning. Its order is that of `operator<`.
    std::set<SnapshotPlanWarning> m_warnings;
    int m_rowCount = 0;
    // Once set it stays set, and so ends the walk down and the walk up.
    bool m_isOverBudget = false;
};

}

SnapshotSelection LocalSnapshotClosureBuilder::build(const QList<SnapshotRoot> &roots,
                                                     const SnapshotRelationshipPolicies &policies,
                                                     const std::stop_token &stop) const
{
    for (const SnapshotRoot &root : roots) {
        // Tests the node and not the table as named, since the node is what the walk looks up.
        if (!graph.tables.contains(graph.nodeOf(root.table)))
            throw LocalSnapshotPlanningError::unknownRootTable(root.table);
        if (root.predicates.isEmpty())
            throw LocalSnapshotPlanningError::rootHasNoPredicates(root.table);
    }
    // A limit of 0 is refused: leaving the children out is what `exclude` is for. The other kinds
    // do not use the number.
    for (const auto &[id, policy] : policies.asKeyValueRange()) {
        if (policy.kind == PolicyKind::limit && policy.limit < 1)
            throw LocalSnapshotPlanningError::invalidRelationshipLimit(id);
    }
    return Walk(*this, policies, stop).from(roots);
}

QList<SnapshotTablePlan> snapshotTablePlans(const SnapshotRowsByTable &rows)
{
    // The map is ordered by table, and so are the plans.
    QList<SnapshotTablePlan> plans;
    for (const auto &[table, tableRows] : rows.asKeyValueRange())
        plans.append({ table, int(tableRows.size()) });
    return plans;
}

/*
 * Holds the rules for the warnings of a plan, small sums over its tables, and the messages of
 * planning errors. The order of the warnings serves both the set in which the walk collects them
 * and the list the user sees. `preventsCopy` decides through `canBeCopied` whether a plan may run,
 * so it has to agree with what the executor refuses.
 */
#include "snapshot/copy/planning/LocalSnapshotPlan.h"

bool SnapshotPlanWarning::preventsCopy() const
{
    // The other kinds only inform: the rows that were found can still be copied.
    return kind == Kind::rowBudgetReached || kind == Kind::tableWithoutPrimaryKey || kind == Kind::parentsHidden;
}

bool SnapshotPlanWarning::operator<(const SnapshotPlanWarning &other) const
{
    // Compares all four fields, since a set takes two warnings for the same when neither comes
    // first. Leaving out the table, for example, would keep only one of two tables without a
    // primary key. The kinds follow the order of their enum.
    if (kind != other.kind)
        return kind < other.kind;
    // By code points, so the order does not depend on a locale.
    if (relationshipID != other.relationshipID)
        return compareCodePoints(relationshipID, other.relationshipID) < 0;
    return std::tie(limit, table) < std::tie(other.limit, other.table);
}

bool LocalSnapshotPlan::hasWarning(SnapshotPlanWarning::Kind kind) const
{
    return std::ranges::count(warnings, kind, &SnapshotPlanWarning::kind) > 0;
}

QSet<SnapshotTableID> LocalSnapshotPlan::tableIDs() const
{
    QSet<SnapshotTableID> ids;
    for (const SnapshotTablePlan &planned : tables)
        ids.insert(planned.table);
    return ids;
}

int totalRowCount(const QList<SnapshotTablePlan> &tables)
{
    // An int is enough for the plans of one selection, as the row budget is an int too.
    int total = 0;
    for (const SnapshotTablePlan &table : tables)
        total += table.rowCount;
    return total;
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::unknownRootTable(const SnapshotTableID &table)
{
    return LocalSnapshotPlanningError("Snapshot root table " + table.description()
                                      + " is not present in the current schema.");
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::rootHasNoPredicates(const SnapshotTableID &table)
{
    // Thrown before anything is read: without a predicate nothing would narrow the root down to
    // the chosen rows.
    return LocalSnapshotPlanningError("Snapshot root " + table.description() + " needs at least one stable predicate.");
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::rootRowNotFound()
{
    return LocalSnapshotPlanningError("The chosen row is no longer in the source. Refresh the table and choose again.");
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::invalidRelationshipLimit(const QString &relationshipID)
{
    return LocalSnapshotPlanningError("Snapshot relationship " + relationshipID + " has an invalid row limit.");
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::sourceUnreadable(const SnapshotTableID &table,
                                                                        const QString &reason)
{
    // The reason ends the message as it is, so it should bring its own full stop.
    return LocalSnapshotPlanningError("Could not read " + table.description() + " from the source: " + reason);
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::sourceTooSlow(const SnapshotTableID &table)
{
    // The number is written out here, so it must be changed along with the limit it describes.
    return LocalSnapshotPlanningError("Finding the rows of " + table.description()
                                      + " takes the source longer than the 5 seconds after which Brindle spares it. An "
                                        "index on the columns of its foreign key helps.");
}

LocalSnapshotPlanningError LocalSnapshotPlanningError::sourceReturnedUnknownColumn(const SnapshotTableID &table,
                                                                                   const QString &column)
{
    // Names the column, since a key cannot be followed when a part of it is absent.
    return LocalSnapshotPlanningError("Snapshot source did not return " + table.description() + '.' + column
                                      + ", which is required to follow a relationship.");
}

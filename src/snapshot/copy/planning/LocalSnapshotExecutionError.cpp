/*
 * Makes the errors that end a copy. Each factory pairs a kind, by which code can tell the cases
 * apart, with a finished message for the user; the constructor is private, so there is no other
 * way to choose the two. Only `refusedSubstitutes` also fills `m_refusals`, which the executor
 * hands to the sanitizer before it gives up.
 */
#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"

#include <QStringList>

LocalSnapshotExecutionError LocalSnapshotExecutionError::destinationMustBeLocal()
{
    return { Kind::destinationMustBeLocal, "Local Snapshot destinations must be marked Local or Development." };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::incompatibleDestination(const QStringList &differences)
{
    // Joined by spaces alone, so each difference must be a sentence of its own.
    return { Kind::incompatibleDestination, "The destination cannot take this snapshot: " + differences.join(' ') };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::missingPrimaryKey(const SnapshotTableID &table)
{
    return { Kind::missingPrimaryKey, table.description() + " has no primary key and cannot be copied safely." };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::cyclicReferences(const QList<SnapshotTableID> &tables)
{
    QStringList names;
    for (const SnapshotTableID &table : tables)
        names.append(table.description());
    return { Kind::cyclicReferences,
             "These tables reference each other in a circle and cannot be copied: " + names.join(", ") + '.' };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::incompletePlan()
{
    return { Kind::incompletePlan, "The plan stopped at the row budget. Choose a smaller scope." };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::selectionChanged()
{
    return { Kind::selectionChanged, "The source rows changed after the review. Plan the snapshot again." };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::destinationNotEmpty(const SnapshotTableID &table)
{
    return { Kind::destinationNotEmpty,
             "Destination table " + table.description() + " already holds rows. Choose an empty database." };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::refusedSubstitutes(const QList<SubstituteRefusal> &refusals)
{
    // Every refusal gives one sentence. The reason "No partition takes" with two columns reads: No
    // partition takes the substitutes for a, b.
    QStringList sentences;
    SnapshotRefusals refused;
    for (const SubstituteRefusal &refusal : refusals) {
        QStringList names;
        for (const auto &[column, comparedWith] : refusal.columns) {
            names.append(column.description());
            // Gathered by column across all refusals, so one that two constraints refuse has a
            // single entry with what both compare it with. A column without comparisons still gets
            // its entry.
            refused[column].append(comparedWith);
        }
        sentences.append(refusal.reason + " the substitutes for " + names.join(", ") + '.');
    }
    // The constructor takes no refusals, so they are set afterwards, which a member may do.
    LocalSnapshotExecutionError error(Kind::refusedSubstitutes, sentences.join(' ') + " Choose another rule.");
    error.m_refusals = refused;
    return error;
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::missingParent(const QString &violation)
{
    return { Kind::missingParent,
             "A row points to one that the source does not show. Row-level security may hide it "
             "from this login, or the key was never validated. "
                 + violation };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::insertionFailed(const SnapshotTableID &table)
{
    return { Kind::insertionFailed, "No rows could be written to " + table.description() + '.' };
}

LocalSnapshotExecutionError LocalSnapshotExecutionError::destinationFailed(const DatabaseError &error)
{
    // In both cases the server may have gone away in the middle of the work, and its message need
    // not name the cause. Hence the hint below.
    const bool isLost
        = error.kind() == DatabaseError::Kind::connectionLost || error.kind() == DatabaseError::Kind::outcomeUnknown;
    // The parentheses around the choice are needed, since `+` binds more tightly than `?:`.
    return { Kind::destinationFailed,
             "The destination could not take the rows. " + error.message()
                 + (isLost ? " A server also ends like this when its disk is full. Its log tells." : "") };
}

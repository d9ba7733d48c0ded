#pragma once

#include "model/SnapshotRoot.h"
#include "platform/Error.h"

/// Why a copy was refused or given up. Nothing has been committed.
class LocalSnapshotExecutionError final : public Error {
public:
    enum class Kind {
        destinationMustBeLocal,
        incompatibleDestination,
        missingPrimaryKey,
        cyclicReferences,
        incompletePlan,
        selectionChanged,
        destinationNotEmpty,
        sanitizedDuplicate,
        refusedSubstitute,
        missingParent,
        insertionFailed,
    };

    static LocalSnapshotExecutionError destinationMustBeLocal();
    static LocalSnapshotExecutionError incompatibleDestination(const QStringList &differences);
    static LocalSnapshotExecutionError missingPrimaryKey(const SnapshotTableID &table);
    static LocalSnapshotExecutionError cyclicReferences(const QList<SnapshotTableID> &tables);
    static LocalSnapshotExecutionError incompletePlan();
    static LocalSnapshotExecutionError selectionChanged();
    static LocalSnapshotExecutionError destinationNotEmpty(const SnapshotTableID &table);
    static LocalSnapshotExecutionError sanitizedDuplicate(const SnapshotTableID &table);
    /// `columns` are those that are sanitized. `refusal` begins the sentence, as "No partition takes".
    static LocalSnapshotExecutionError refusedSubstitute(const SnapshotTableID &table, const QStringList &columns,
                                                         const QString &refusal);
    static LocalSnapshotExecutionError missingParent(const QString &violation);
    static LocalSnapshotExecutionError insertionFailed(const SnapshotTableID &table);

    Kind kind() const { return m_kind; }

private:
    LocalSnapshotExecutionError(Kind kind, QString message) : Error(std::move(message)), m_kind(kind) { }

    Kind m_kind;
};

#pragma once

#include "model/SnapshotRoot.h"
#include "model/engine/DatabaseError.h"
#include "snapshot/copy/privacy/SanitizationRule.h"

/// A constraint that does not take what the columns' values are replaced by.
struct SubstituteRefusal {
    struct Column {
        SnapshotColumnID id;
        /// By a check.
        QStringList comparedWith;
    };

    /// It begins the sentence, as "No partition takes".
    QString reason;
    /// Those that are sanitized.
    QList<Column> columns;
};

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
        refusedSubstitutes,
        missingParent,
        insertionFailed,
        destinationFailed,
    };

    static LocalSnapshotExecutionError destinationMustBeLocal();
    static LocalSnapshotExecutionError incompatibleDestination(const QStringList &differences);
    static LocalSnapshotExecutionError missingPrimaryKey(const SnapshotTableID &table);
    static LocalSnapshotExecutionError cyclicReferences(const QList<SnapshotTableID> &tables);
    static LocalSnapshotExecutionError incompletePlan();
    static LocalSnapshotExecutionError selectionChanged();
    static LocalSnapshotExecutionError destinationNotEmpty(const SnapshotTableID &table);
    static LocalSnapshotExecutionError refusedSubstitutes(const QList<SubstituteRefusal> &refusals);
    static LocalSnapshotExecutionError missingParent(const QString &violation);
    static LocalSnapshotExecutionError insertionFailed(const SnapshotTableID &table);
    static LocalSnapshotExecutionError destinationFailed(const DatabaseError &error);

    Kind kind() const { return m_kind; }
    const SnapshotRefusals &refusals() const { return m_refusals; }

private:
    LocalSnapshotExecutionError(Kind kind, QString message) : Error(std::move(message)), m_kind(kind) { }

    Kind m_kind;
    SnapshotRefusals m_refusals;
};

#pragma once

#include "model/DatabaseValue.h"

#include <QStringList>

class PendingChanges;

/// The cell that is being edited, and what the user's input means for it. Input that is still what the editor opened
/// with gives back the very value, because a text cannot stand for every value without loss.
struct CellEditInfo {
    enum class Editor { text, boolean, enumeration, bytes };

    qsizetype row = 0;
    int column = 0;
    QString columnName;
    QString dataType;
    bool isNullable = true;
    /// The labels to choose from; empty for all but an enumeration.
    QStringList enumValues;
    DatabaseValue currentValue;

    /// The cell must lie in the grid.
    static CellEditInfo of(const PendingChanges &changes, qsizetype row, int column);

    Editor editor() const;
    /// Empty for NULL.
    QString initialText() const;
    /// False for NULL; nothing for a value that is neither true nor false, which SQLite allows.
    std::optional<bool> initialTruth() const;

    /// What was typed, or the label that was chosen.
    DatabaseValue valueOfText(const QString &text) const;
    DatabaseValue valueOfTruth(std::optional<bool> truth) const;
};

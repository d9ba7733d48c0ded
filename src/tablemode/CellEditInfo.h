#pragma once

#include "model/DatabaseType.h"
#include "model/result/DatabaseValue.h"

#include <QStringList>

class PendingChanges;

/// The cell that is being edited, and what the user's input means for it. Input that is still what the editor opened
/// with gives back the very value, because a text cannot stand for every value without loss.
struct CellEditInfo {
    enum class Editor { text, boolean, enumeration };

    qsizetype row = 0;
    int column = 0;
    QString columnName;
    QString dataType;
    bool isNullable = true;
    /// The labels to choose from; empty for all but an enumeration.
    QStringList enumValues;
    DatabaseValue currentValue;
    /// The server's own name for the values, which guides the reading of a text: a declared one may mislead, as that
    /// of a text domain "fingerprint" does. Absent for SQLite, which reports every column as text.
    std::optional<QString> reportedType;
    /// An SQLite column without a type, or of type BLOB or ANY, stores "5" and 5 just as they are written.
    bool isUntyped = false;
    /// Of what the table holds there, whatever was typed since. Nothing in an added row.
    DatabaseValue::Kind storedKind = DatabaseValue::Kind::null;
    /// Any SQLite column can hold texts and numbers, and takes more of what it has: `text` once there is one.
    DatabaseValue::Kind columnKind = DatabaseValue::Kind::null;
    /// A generated column, or an identity that is always generated: the server refuses any value for it.
    bool isSetByDatabase = false;
    // See `PendingChanges`.
    bool isLeftAlone = false;
    bool takesDefault = false;

    /// The cell must lie in the grid.
    static CellEditInfo of(const PendingChanges &changes, qsizetype row, int column, DatabaseType databaseType);

    Editor editor() const;
    /// Nothing when the value's text can be typed over.
    std::optional<QString> whyNotTypable() const;
    /// Empty for NULL.
    QString initialText() const;
    /// Nothing for NULL, nor for a value that is neither true nor false, which SQLite allows.
    std::optional<bool> initialTruth() const;

    /// The word NULL does, as a copied cell writes it, and an empty field where the type has no empty text.
    bool meansNull(const QString &text) const;
    /// Whether to save a cell that was left alone, without any input, makes its text an empty one: else no new row could
    /// hold that.
    bool meansEmptyText() const;
    /// What was typed or pasted.
    DatabaseValue valueOfText(const QString &text) const;
    /// The same where NULL has a sign of its own, so that the word is only a word.
    DatabaseValue valueOfWord(const QString &text) const;
    /// Where the database would silently store something else than what was typed.
    std::optional<QString> whyNotStorable(const DatabaseValue &value) const;
    DatabaseValue valueOfTruth(std::optional<bool> truth) const;

private:
    QString typeForBytes() const;
    bool holdsBytes() const;
    std::optional<QString> whySQLiteWouldChange(const DatabaseValue &value, const QString &typed) const;
};

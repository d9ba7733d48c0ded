#pragma once

#include "tablemode/row/RowEditor.h"

/// The open row and all others that hold texts which are not saved, each with an editor of its own. It belongs to the row's
/// key, so a row has again what was typed into it, whatever the grid has shown meanwhile.
class RowEditors final : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    /// The row that was picked last; null while none is open.
    RowEditor *current() const { return m_current; }
    bool isEditing() const { return m_current && m_current->holdsChanges(); }
    void open(const RowDraft &row);
    /// What was typed into the open row stays.
    void close() { turnTo(nullptr); }
    /// Rows as they were saved or read anew since the grid has got its page, the last one first.
    const QList<RowDraft> &readSincePage() const { return m_readSincePage; }
    /// The grid shows the rows as the table holds them now.
    void notePageArrived() { m_readSincePage.clear(); }
    /// Closes the open row without what was typed into it. Not for one that is being saved.
    void discard();

    /// Also what is being saved.
    QList<RowEditor *> unsaved() const;
    bool isSaving() const { return std::ranges::any_of(m_editors, &RowEditor::isSaving); }
    /// Those rows that nobody looks after: their save has failed, or was never asked for.
    QList<RowEditor *> leftBehind() const;
    /// Opens the one that was left first.
    void returnToLeftBehind();

signals:
    /// Another row is open, or none, or the same one with newer values.
    void rowChanged();
    /// Any row's texts, `isSaving` or `failure`.
    void stateChanged();
    /// The table may hold other values than the grid shows: see `RowEditor`.
    void valuesChanged(const QStringList &storedOtherwise = {});

private:
    RowEditor *add(RowDraft row);
    void turnTo(RowEditor *editor);
    void drop(RowEditor *editor);

    /// The one that was opened last comes last.
    QList<RowEditor *> m_editors;
    RowEditor *m_current = nullptr;
    /// The grid may still show these with their former values. Who opens one again changes the new ones.
    QList<RowDraft> m_readSincePage;
};

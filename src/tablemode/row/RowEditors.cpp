/*
 * Decides which editor is open and which others are kept for their unsaved texts. open() picks an
 * existing editor, or makes one from the newest values known for the row; turnTo() makes it
 * current and drops the former one if it holds no changes. Editors report back through the
 * connections made in add(), which drop finished ones and collect saved rows in m_readSincePage.
 */
#include "tablemode/row/RowEditors.h"

#include "platform/waiting/Cause.h"

void RowEditors::open(const RowDraft &row)
{
    // Also if the text is no change yet: "3." over 3.0 may become "3.5".
    const auto isForRow = [&row](const RowEditor *each) {
        return (each->holdsChanges() || each->draft().hasTexts()) && !each->isStranded()
            && each->draft().isSameRow(row);
    };
    const auto same = std::ranges::find_if(m_editors, isForRow);
    if (same != m_editors.end())
        return turnTo(*same);
    // New values are prepended, so the first match is the latest.
    const auto newer
        = std::ranges::find_if(m_readSincePage, [&row](const RowDraft &each) { return each.isSameRow(row); });
    turnTo(add(newer == m_readSincePage.end() ? row : *newer));
}

void RowEditors::discard()
{
    // Read before the editor goes. After a failed save the table may differ from the grid, so
    // listeners are told.
    const bool mayBeSaved = !m_current->failure().isEmpty();
    drop(m_current);
    close();
    if (mayBeSaved)
        emit valuesChanged();
}

QList<RowEditor *> RowEditors::unsaved() const
{
    QList<RowEditor *> rows = m_editors;
    rows.removeIf([](const RowEditor *each) { return !each->holdsChanges(); });
    return rows;
}

QList<RowEditor *> RowEditors::leftBehind() const
{
    QList<RowEditor *> rows = unsaved();
    rows.removeIf([this](const RowEditor *each) { return each == m_current || each->isSaving(); });
    return rows;
}

// m_editors ends with the one opened last, so index 0 was left first. With none left, m_current
// makes turnTo do nothing.
void RowEditors::returnToLeftBehind() { turnTo(leftBehind().value(0, m_current)); }

// The editor enters m_editors only in turnTo.
RowEditor *RowEditors::add(RowDraft row)
{
    auto *editor = new RowEditor(std::move(row), this);
    connect(editor, &RowEditor::stateChanged, this, [=, this] {
        if (editor != m_current && !editor->holdsChanges())
            drop(editor);
        emit stateChanged();
    });
    connect(editor, &RowEditor::valuesChanged, this, [=, this](const QStringList &storedOtherwise) {
        // Values from another database must not stand in for rows of this one. The typed texts
        // stay with the editor.
        if (!editor->isStranded()) {
            m_readSincePage.prepend(editor->draft());
            m_readSincePage.first().discardTexts();
        }
        // Who has gone on to the next field would type into nothing.
        if (editor == m_current && !editor->holdsChanges() && Cause::current().isLatest())
            close();
        else if (editor == m_current)
            emit rowChanged();
        emit valuesChanged(storedOtherwise);
    });
    return editor;
}

void RowEditors::turnTo(RowEditor *editor)
{
    if (editor == m_current)
        return;
    RowEditor *former = std::exchange(m_current, editor);
    m_editors.removeOne(editor);
    if (editor)
        m_editors.append(editor);
    if (former && !former->holdsChanges())
        drop(former);
    // In this order the panel has its fields before it sets their state.
    emit rowChanged();
    emit stateChanged();
}

void RowEditors::drop(RowEditor *editor)
{
    m_editors.removeOne(editor);
    // Not deleted at once, as drop() also runs within the editor's own signal and send() goes on
    // after it.
    editor->deleteLater();
}

#include "tablemode/row/RowEditor.h"

#include "platform/waiting/Await.h"

void RowEditor::setText(int column, const QString &text)
{
    m_draft.setText(column, text);
    emit stateChanged();
}

QCoro::Task<> RowEditor::save(std::shared_ptr<SQLDatabaseEngine> engine)
{
    m_isToBeSavedAgain = m_isSaving;
    if (m_isSaving || !m_draft.hasChanges())
        co_return;
    if (m_isStranded)
        co_return setState(false, "Not connected to the database that this row came from");
    setState(true);
    std::optional<RowDraft> sent;
    std::optional<PendingChanges> changes;
    const auto start = [&](SQLDatabaseEngine &engine, std::stop_token stop) {
        sent = m_draft;
        changes = sent->changes();
        return engine.executeTransaction(changes->send(), std::move(stop));
    };
    const auto report = co_await awaitFor(this, m_saving.run(engine, {}, start));
    if (report.end != RunEnd::done)
        co_return setState(false, report.message);
    const QStringList storedOtherwise = changes->storedOtherwise();
    m_draft = m_draft.onceSaved(*sent, *changes);
    setState(false);
    emit saved(storedOtherwise);
    if (m_isToBeSavedAgain)
        co_await save(engine);
}

void RowEditor::setState(bool isSaving, const QString &failure)
{
    m_isSaving = isSaving;
    m_failure = failure;
    emit stateChanged();
}

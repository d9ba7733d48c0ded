#include "tablemode/row/RowEditor.h"

#include "platform/waiting/Await.h"
#include "platform/waiting/Cause.h"

void RowEditor::open(std::optional<RowDraft> draft)
{
    if (!holdsChanges())
        setDraft(std::move(draft));
}

void RowEditor::close()
{
    if (m_isSaving)
        return;
    const bool wasRefused = !m_failure.isEmpty() && !m_isStranded;
    setDraft(std::nullopt);
    if (wasRefused)
        emit closedAfterRefusal();
}

void RowEditor::setText(int column, const QString &text)
{
    if (!m_draft)
        return;
    m_draft->setText(column, text);
    emit stateChanged();
}

QCoro::Task<> RowEditor::save(std::shared_ptr<SQLDatabaseEngine> engine)
{
    if (!holdsChanges() || m_isSaving)
        co_return;
    if (m_isStranded)
        co_return setState(false, "Not connected to the database that this row came from");
    const QString earlierFailure = m_failure;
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
        co_return setState(false, report.end == RunEnd::refused ? earlierFailure : report.message);
    m_isSaving = false;
    emit saved(changes->storedOtherwise());
    std::optional<RowDraft> draft = m_draft->onceSaved(*sent, *changes);
    // Who has gone on to the next field would type into nothing.
    if (draft && !draft->hasChanges() && Cause::current().isLatest())
        draft.reset();
    setDraft(std::move(draft));
}

void RowEditor::setDraft(std::optional<RowDraft> draft)
{
    m_draft = std::move(draft);
    m_isStranded = m_isStranded && holdsChanges();
    emit rowChanged();
    setState(false);
}

void RowEditor::setState(bool isSaving, const QString &failure)
{
    m_isSaving = isSaving;
    m_failure = failure;
    emit stateChanged();
}

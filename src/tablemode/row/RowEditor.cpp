/*
 * Holds one draft and takes it through its saving. save() starts send(), or notes the draft in
 * m_next while a save is running; send() runs the transaction, then puts the draft on top of the
 * stored values and sends m_next if that still differs. A refusal leads through readAnew, which
 * fetches the row's present values.
 */
#include "tablemode/row/RowEditor.h"

#include "platform/waiting/Await.h"

void RowEditor::setText(int column, const QString &text)
{
    m_draft.setText(column, text);
    emit stateChanged();
}

QCoro::Task<> RowEditor::save(std::shared_ptr<SQLDatabaseEngine> engine)
{
    if (m_isSaving)
        m_next = m_draft;
    else
        co_await awaitFor(this, send(m_draft, engine));
}

// Works on its own copy, as m_draft may be typed into during each wait.
QCoro::Task<> RowEditor::send(RowDraft sent, std::shared_ptr<SQLDatabaseEngine> engine)
{
    m_next.reset();
    if (!sent.hasChanges())
        co_return;
    if (m_isStranded)
        co_return setState(false, "Not connected to the database that this row came from");
    setState(true);
    std::optional<PendingChanges> changes;
    const auto start = [&](SQLDatabaseEngine &engine, std::stop_token stop) {
        // Set only once the statements are being built. If changes() throws, it stays empty, and
        // there is nothing to read anew.
        changes = sent.changes();
        return engine.executeTransaction(changes->send(), std::move(stop));
    };
    const auto report = co_await awaitFor(this, m_saving.run(engine, {}, start));
    if (report.end != RunEnd::done) {
        const bool isRefused = report.end == RunEnd::failed && changes && !report.isConnectionLost;
        // Still counts as saving here, so RowEditors keeps the row open. The failure is set
        // afterwards, because the rowChanged in between hides the panel's banner.
        const QStringList news = isRefused ? co_await awaitFor(this, readAnew(engine, *changes)) : QStringList();
        co_return setState(false, (QStringList(report.message) + news).join(' '));
    }
    const QStringList storedOtherwise = changes->storedOtherwise();
    m_draft = m_draft.onceSaved(sent, *changes);
    const RowDraft next = m_next ? m_next->onceSaved(sent, *changes) : sent;
    // Before valuesChanged, whose receiver closes the row unless it holds changes.
    setState(m_next && next.hasChanges());
    emit valuesChanged(storedOtherwise);
    if (m_isSaving)
        co_await awaitFor(this, send(next, engine));
}

QCoro::Task<QStringList> RowEditor::readAnew(std::shared_ptr<SQLDatabaseEngine> engine, PendingChanges refused)
{
    const auto start = [sql = refused.refusedRowsQuery()](SQLDatabaseEngine &engine, std::stop_token stop) {
        return engine.executeOwnQuery(sql, stop);
    };
    const auto found = co_await awaitFor(this, m_saving.run(engine, { .isReading = true }, start));
    const QStringList news = refused.noteRefused(found.answer);
    m_draft = m_draft.onceRefused(refused);
    emit valuesChanged();
    co_return news;
}

void RowEditor::setState(bool isSaving, const QString &failure)
{
    m_isSaving = isSaving;
    m_failure = failure;
    emit stateChanged();
}

#pragma once

#include "model/engine/UserRun.h"
#include "tablemode/row/RowDraft.h"

/// One row, what was typed into it, and its saving. Other rows are edited and saved meanwhile, each by its own editor.
class RowEditor final : public QObject {
    Q_OBJECT
public:
    explicit RowEditor(RowDraft draft, QObject *parent = nullptr) : QObject(parent), m_draft(std::move(draft)) { }

    const RowDraft &draft() const { return m_draft; }
    /// Also until it is known that they are saved.
    bool holdsChanges() const { return m_isSaving || m_draft.hasChanges(); }
    bool isSaving() const { return m_isSaving; }
    /// Why the last save changed nothing; empty otherwise.
    const QString &failure() const { return m_failure; }

    void setText(int column, const QString &text);
    /// Pressed again during a save, it saves what was typed until then.
    QCoro::Task<> save(std::shared_ptr<SQLDatabaseEngine> engine);
    void stopSaving() { m_saving.stop(); }

    /// The row lies in a database that is no longer the one connected, so saving it is refused.
    void strand() { m_isStranded = true; }
    bool isStranded() const { return m_isStranded; }

signals:
    /// The texts, `isSaving` or `failure`.
    void stateChanged();
    /// The row was saved, or read anew after a refusal. What was typed since stays. With what the server has stored
    /// otherwise than it was typed.
    void valuesChanged(const QStringList &storedOtherwise = {});

private:
    QCoro::Task<> send(RowDraft sent, std::shared_ptr<SQLDatabaseEngine> engine);
    /// Gives what others have written into its cells.
    QCoro::Task<QStringList> readAnew(std::shared_ptr<SQLDatabaseEngine> engine, PendingChanges refused);
    void setState(bool isSaving, const QString &failure = {});

    RowDraft m_draft;
    /// As it was when saving was pressed again.
    std::optional<RowDraft> m_next;
    UserRun m_saving;
    bool m_isSaving = false;
    bool m_isStranded = false;
    QString m_failure;
};

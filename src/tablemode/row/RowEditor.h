#pragma once

#include "model/engine/UserRun.h"
#include "tablemode/row/RowDraft.h"

/// The row that is open beside the grid, and its saving. What was typed goes only when it is saved or the user closes
/// the row.
class RowEditor final : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    const std::optional<RowDraft> &draft() const { return m_draft; }
    /// Also until it is known that they are saved.
    bool holdsChanges() const { return m_isSaving || (m_draft && m_draft->hasChanges()); }
    bool isSaving() const { return m_isSaving; }
    /// Why the last save changed nothing; empty otherwise.
    const QString &failure() const { return m_failure; }

    /// Another row, or none. Does nothing while this one holds changes.
    void open(std::optional<RowDraft> draft);

    void setText(int column, const QString &text);
    // These two do nothing while a save runs.
    void close();
    /// Closes the row when it succeeds, unless the user has typed or clicked meanwhile.
    QCoro::Task<> save(std::shared_ptr<SQLDatabaseEngine> engine);

    /// The open row lies in a database that is no longer the one connected, so saving it is refused.
    void strand() { m_isStranded = true; }
    bool isStranded() const { return m_isStranded; }
    void stopSaving() { m_saving.stop(); }

signals:
    /// Another row is open, or none; or the same one with newer values, when the user has gone on in it.
    void rowChanged();
    /// The texts, `isSaving` or `failure`.
    void stateChanged();
    /// With what the server has stored otherwise than it was typed.
    void saved(const QStringList &storedOtherwise);
    /// The row may hold newer values than the one that was open.
    void closedAfterRefusal();

private:
    void setDraft(std::optional<RowDraft> draft);
    void setState(bool isSaving, const QString &failure = {});

    std::optional<RowDraft> m_draft;
    UserRun m_saving;
    bool m_isSaving = false;
    bool m_isStranded = false;
    QString m_failure;
};

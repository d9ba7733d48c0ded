#pragma once

#include "snapshot/copy/provisioning/LocalSnapshotResourceInventory.h"

#include <QWidget>

class QAbstractButton;

/// One snapshot in the manager: what it is, its state, and the controls that this state allows.
class ManagedSnapshotRow final : public QWidget {
    Q_OBJECT
public:
    explicit ManagedSnapshotRow(const ManagedLocalSnapshotResource &snapshot, QWidget *parent = nullptr);

    /// The busy snapshot shows a spinner in place of its controls.
    void setActivity(bool isManagerIdle, const QUuid &busySnapshotID);

signals:
    void openRequested();
    void startRequested();
    void stopRequested();
    void deleteRequested();

private:
    void addControls();
    void showMenu();

    ManagedLocalSnapshotResource m_snapshot;
    QWidget *m_controls;
    QWidget *m_spinner;
    QAbstractButton *m_open = nullptr;
    QAbstractButton *m_actions = nullptr;
};

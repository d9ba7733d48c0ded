#pragma once

#include "snapshot/views/manager/LocalSnapshotManagerViewModel.h"
#include "ui/overlays/Sheet.h"

class Callout;
class ErrorCallout;

/// The sheet "Local Snapshots": all that Local Snapshot has left on this machine, to be opened, started, stopped and
/// deleted. It inspects as soon as it is made, and cannot be closed while an action runs.
class LocalSnapshotManagerView final : public Sheet {
    Q_OBJECT
public:
    LocalSnapshotManagerView(ConnectionManager &connections, QWidget *window);

    void reject() override;

signals:
    /// When the sheet has closed.
    void openRequested(const Connection &snapshot);

private:
    void addHeading();
    void addBanners();
    void addButtons();
    void showModel();
    void showBanners();
    void showInventory(const LocalSnapshotResourceInventory &inventory);
    QWidget *makeSnapshotsBox(const QList<ManagedLocalSnapshotResource> &snapshots);
    QWidget *makeSnapshotRow(const ManagedLocalSnapshotResource &snapshot);
    QWidget *makeOrphansBox(const QList<OrphanLocalSnapshotResource> &orphans);
    QCoro::Task<> askBefore(std::function<void()> action, QString title, QString explanation, QString button);

    LocalSnapshotManagerViewModel m_model;
    std::optional<LocalSnapshotResourceInventory> m_shownInventory;
    Callout *m_dockerWarning = nullptr;
    ErrorCallout *m_error = nullptr;
    Callout *m_notice = nullptr;
    /// Below the banners. It is made anew for each inventory that differs from the one before.
    QWidget *m_body;
    QWidget *m_spinner = nullptr;
    QWidget *m_refresh = nullptr;
    QPointer<QPushButton> m_cleanOrphans;
    QPushButton *m_deleteAll = nullptr;
    QPushButton *m_close = nullptr;
};

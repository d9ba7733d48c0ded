#pragma once

#include "platform/waiting/LatestRequest.h"
#include "snapshot/copy/provisioning/LocalSnapshotResourceInventory.h"

#include <QCoroTask>
#include <QObject>
#include <functional>

class ConnectionManager;

/// The inventory of snapshots, and what the user does with them. One action runs at a time: a request is ignored
/// while another or a refresh is under way. Each action ends with a refresh.
class LocalSnapshotManagerViewModel final : public QObject {
    Q_OBJECT
public:
    explicit LocalSnapshotManagerViewModel(ConnectionManager &connections, QObject *parent = nullptr);

    /// None until the first refresh has ended.
    const std::optional<LocalSnapshotResourceInventory> &inventory() const { return m_inventory; }
    bool isRefreshing() const { return m_isRefreshing; }
    /// With an action; a refresh does not count.
    bool isBusy() const { return m_isBusy; }
    bool isIdle() const { return !m_isBusy && !m_isRefreshing; }
    /// The connection of the one snapshot that the action is about; else null.
    const QUuid &busySnapshotID() const { return m_busySnapshotID; }
    bool canCleanOrphans() const;
    // Of the last action.
    const std::optional<QString> &errorMessage() const { return m_errorMessage; }
    const std::optional<QString> &noticeMessage() const { return m_noticeMessage; }

    /// Of several that overlap, the last one counts.
    QCoro::Task<> refresh();

    void startSnapshot(const Connection &snapshot);
    void stopSnapshot(const Connection &snapshot);
    void deleteSnapshot(const Connection &snapshot);
    /// Deletes its saved connection only.
    void forgetSnapshot(Connection snapshot);
    void deleteAllSnapshots();
    void cleanOrphans();

signals:
    void changed();
    void deletionFailed(const Connection &snapshot, const QString &reason);

private:
    QCoro::Task<> perform(QUuid snapshotID, std::function<QCoro::Task<>()> action);
    QCoro::Task<> deleteOne(Connection snapshot);
    QCoro::Task<> deleteEach(QList<ManagedLocalSnapshotResource> snapshots);
    QCoro::Task<> cleanUp(QList<OrphanLocalSnapshotResource> orphans);

    ConnectionManager &m_connections;
    std::optional<LocalSnapshotResourceInventory> m_inventory;
    LatestRequest m_inspection;
    bool m_isRefreshing = false;
    bool m_isBusy = false;
    QUuid m_busySnapshotID;
    std::optional<QString> m_errorMessage;
    std::optional<QString> m_noticeMessage;
};

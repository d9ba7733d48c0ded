#include "snapshot/views/manager/LocalSnapshotManagerViewModel.h"

#include "connections/ConnectionManager.h"
#include "platform/waiting/Await.h"
#include "platform/text/CountText.h"
#include "snapshot/copy/provisioning/LocalSnapshotResourceManager.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"

LocalSnapshotManagerViewModel::LocalSnapshotManagerViewModel(ConnectionManager &connections, QObject *parent)
    : QObject(parent),
      m_connections(connections)
{
}

bool LocalSnapshotManagerViewModel::canCleanOrphans() const
{
    return isIdle() && m_inventory
        && std::ranges::any_of(m_inventory->orphanedResources, &OrphanLocalSnapshotResource::cleanupEligible);
}

QCoro::Task<> LocalSnapshotManagerViewModel::refresh()
{
    const auto stop = m_inspection.begin();
    m_isRefreshing = true;
    emit changed();
    auto inventory = co_await awaitFor(this, LocalSnapshotResourceManager::inspect(m_connections.connections(), stop));
    if (stop.stop_requested())
        co_return;
    // Without its saved connection every snapshot looks like an orphan.
    if (const auto file = m_connections.unreadableFileName()) {
        for (OrphanLocalSnapshotResource &orphan : inventory.orphanedResources)
            orphan.cleanupBlockReason = "May belong to a snapshot saved in " + *file + ", which could not be read.";
    }
    m_inventory = std::move(inventory);
    m_isRefreshing = false;
    emit changed();
}

void LocalSnapshotManagerViewModel::startSnapshot(const Connection &snapshot)
{
    launch(perform(snapshot.id, [snapshot] { return startManagedSnapshot(snapshot); }));
}

void LocalSnapshotManagerViewModel::stopSnapshot(const Connection &snapshot)
{
    launch(perform(snapshot.id, [this, snapshot] { return stopManagedSnapshot(snapshot, &m_connections); }));
}

void LocalSnapshotManagerViewModel::deleteSnapshot(const Connection &snapshot) { launch(deleteOne(snapshot)); }

void LocalSnapshotManagerViewModel::forgetSnapshot(Connection snapshot)
{
    snapshot.managedSnapshot.reset();
    launch(perform(snapshot.id, [this, snapshot] { return m_connections.removeConnection(snapshot); }));
}

void LocalSnapshotManagerViewModel::deleteAllSnapshots()
{
    if (m_inventory && !m_inventory->snapshots.isEmpty())
        launch(perform({}, [this] { return deleteEach(m_inventory->snapshots); }));
}

void LocalSnapshotManagerViewModel::cleanOrphans()
{
    if (canCleanOrphans())
        launch(perform({}, [this] { return cleanUp(m_inventory->orphanedResources); }));
}

QCoro::Task<> LocalSnapshotManagerViewModel::perform(QUuid snapshotID, std::function<QCoro::Task<>()> action)
{
    if (!isIdle())
        co_return;
    m_isBusy = true;
    m_busySnapshotID = snapshotID;
    m_errorMessage.reset();
    m_noticeMessage.reset();
    emit changed();
    try {
        co_await awaitFor(this, action());
    } catch (const std::exception &error) {
        // While a connect runs, the open snapshot cannot be left, and that is not the user's own no.
        if (!isCancellation(error) || m_connections.isConnecting())
            m_errorMessage = ::errorMessage(error);
    }
    m_isBusy = false;
    m_busySnapshotID = {};
    co_await refresh();
}

QCoro::Task<> LocalSnapshotManagerViewModel::deleteOne(Connection snapshot)
{
    if (!isIdle())
        co_return;
    co_await perform(snapshot.id, [this, snapshot] { return m_connections.removeConnection(snapshot); });
    if (m_errorMessage && !m_connections.isConnecting())
        emit deletionFailed(snapshot, *m_errorMessage);
}

QCoro::Task<> LocalSnapshotManagerViewModel::deleteEach(QList<ManagedLocalSnapshotResource> snapshots)
{
    QStringList failures;
    for (const ManagedLocalSnapshotResource &snapshot : std::as_const(snapshots)) {
        try {
            co_await awaitFor(this, m_connections.removeConnection(snapshot.connection));
        } catch (const std::exception &error) {
            failures << snapshot.connection.name + ": " + ::errorMessage(error);
        }
    }
    const qsizetype deleted = snapshots.size() - failures.size();
    if (!failures.isEmpty())
        throw Error(QString("Deleted %1 snapshot(s), but some cleanup failed:\n").arg(deleted) + failures.join('\n'));
    m_noticeMessage = "Deleted " + counted(deleted, "local snapshot") + '.';
}

QCoro::Task<> LocalSnapshotManagerViewModel::cleanUp(QList<OrphanLocalSnapshotResource> orphans)
{
    const auto counts = co_await awaitFor(this, LocalSnapshotResourceManager::cleanUpOrphans(orphans));
    if (counts.skipped == 0) {
        m_noticeMessage = "Cleaned " + counted(counts.removed, "orphaned Brindle Docker resource") + '.';
    } else {
        m_noticeMessage
            = QString("Cleaned %1 orphaned resource(s); skipped %2 because ownership could not be safely reverified.")
                  .arg(counts.removed)
                  .arg(counts.skipped);
    }
}

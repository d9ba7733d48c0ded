#include "snapshot/copy/provisioning/LocalSnapshotResourceManager.h"

#include "platform/Log.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "snapshot/copy/provisioning/docker/DockerOwnership.h"
#include "snapshot/copy/provisioning/docker/DockerQueries.h"

namespace {

using State = LocalSnapshotResourceState;
using Orphan = OrphanLocalSnapshotResource;

constexpr auto withoutIdentifier = "Snapshot ID ownership label is missing or invalid.";

/// What Docker holds with our labels.
struct Listing {
    QList<DockerContainerInfo> containers;
    QList<DockerVolumeInfo> volumes;
    /// Of all volumes, also those without labels.
    QHash<QString, qint64> diskUsage;

    const DockerVolumeInfo *volume(const QString &name) const
    {
        const auto found = std::ranges::find(volumes, name, &DockerVolumeInfo::name);
        return found == volumes.end() ? nullptr : &*found;
    }

    std::optional<qint64> sizeOf(const QString &volumeName) const
    {
        return diskUsage.contains(volumeName) ? std::optional(diskUsage.value(volumeName)) : std::nullopt;
    }
};

/// For answers that the inventory can do without.
template <typename T> QCoro::Task<T> emptyOnFailure(QCoro::Task<T> query)
{
    try {
        co_return co_await std::move(query);
    } catch (const Error &error) {
        if (!error.isCancellation())
            logError("LocalSnapshot", error.message());
    }
    co_return T();
}

QList<ManagedLocalSnapshotResource> savedSnapshots(const QList<Connection> &connections, State stateInDocker)
{
    QList<ManagedLocalSnapshotResource> snapshots;
    for (const Connection &connection : connections) {
        if (connection.managedSnapshot) {
            snapshots.append({ .connection = connection,
                               .state = isDockerSnapshot(connection) ? stateInDocker : State::localDatabase });
        }
    }
    std::ranges::stable_sort(snapshots, std::greater(), [](const auto &each) { return each.connection.createdAt; });
    return snapshots;
}

QCoro::Task<State> containerState(ManagedSnapshotMetadata metadata, QString docker, std::stop_token stop)
{
    try {
        if (const auto container = co_await verifiedSnapshotContainer(metadata.snapshotID, docker, stop))
            co_return container->isRunning ? State::running : State::stopped;
        if (metadata.dockerContainer) // throws when a stranger has taken the name
            co_await verifiedContainer(*metadata.dockerContainer, metadata.snapshotID, docker, stop);
        co_return State::missing;
    } catch (const ResourceOwnershipUnverified &) {
        co_return State::ownershipMismatch;
    } catch (const Error &) {
        co_return State::inspectionFailed;
    }
}

void addImageAndSize(ManagedLocalSnapshotResource &snapshot, const Listing &listing)
{
    const std::optional<QUuid> snapshotID = snapshot.connection.managedSnapshot->snapshotID;
    const auto container = std::ranges::find(listing.containers, snapshotID, &DockerContainerInfo::snapshotID);
    if (container != listing.containers.end() && (snapshot.state == State::running || snapshot.state == State::stopped))
        snapshot.image = container->image;
    const auto &volumeName = snapshot.connection.managedSnapshot->dockerVolume;
    const DockerVolumeInfo *volume = volumeName ? listing.volume(*volumeName) : nullptr;
    if (volume && volume->snapshotID == snapshotID)
        snapshot.diskBytes = listing.sizeOf(volume->name);
}

/// The container, and after it its data volume if that has no labels: then nothing could tell later whose it was.
QList<Orphan> orphansOf(const DockerContainerInfo &container, const QStringList &mounted, const Listing &listing)
{
    const bool isRunning = container.state.compare("running", Qt::CaseInsensitive) == 0;
    QList<Orphan> orphans { { .kind = Orphan::Kind::container,
                              .name = container.name,
                              .snapshotID = container.snapshotID,
                              .state = isRunning ? State::running : State::stopped } };
    if (const QString data = dataVolumeName(container.name); mounted.contains(data) && !listing.volume(data)) {
        orphans.first().cleanupBlockReason = "Legacy unlabeled data volume requires manual cleanup.";
        orphans.append({ .kind = Orphan::Kind::volume,
                         .name = data,
                         .snapshotID = container.snapshotID,
                         .diskBytes = listing.sizeOf(data),
                         .cleanupBlockReason = "Legacy unlabeled volume requires manual cleanup." });
    }
    if (!container.snapshotID)
        orphans.first().cleanupBlockReason = withoutIdentifier;
    return orphans;
}

QCoro::Task<QList<Orphan>> findOrphans(Listing listing, QList<QUuid> claimed, QString docker, std::stop_token stop)
{
    const auto isClaimed = [&claimed](const std::optional<QUuid> &id) { return id && claimed.contains(*id); };
    QList<Orphan> orphans;
    for (const DockerContainerInfo &container : std::as_const(listing.containers)) {
        if (isClaimed(container.snapshotID))
            continue;
        const QStringList mounted = co_await emptyOnFailure(mountedVolumeNames(container.name, docker, stop));
        orphans += orphansOf(container, mounted, listing);
    }
    for (const DockerVolumeInfo &volume : std::as_const(listing.volumes)) {
        if (isClaimed(volume.snapshotID))
            continue;
        orphans.append({ .kind = Orphan::Kind::volume,
                         .name = volume.name,
                         .snapshotID = volume.snapshotID,
                         .diskBytes = listing.sizeOf(volume.name) });
        if (!volume.snapshotID)
            orphans.last().cleanupBlockReason = withoutIdentifier;
    }
    std::ranges::stable_sort(orphans, {}, [](const Orphan &each) { return std::tie(each.kind, each.name); });
    co_return orphans;
}

QCoro::Task<bool> removeOwnContainer(QString name, QUuid snapshotID, QString docker)
{
    std::optional<VerifiedDockerContainer> container;
    try {
        container = co_await verifiedContainer(name, snapshotID, docker);
    } catch (const ResourceOwnershipUnverified &) {
        co_return false;
    }
    if (container)
        co_await removeDockerContainer(docker, container->id);
    co_return container.has_value();
}

QCoro::Task<bool> removeOwnVolume(QString name, QUuid snapshotID, QString docker)
{
    if (co_await snapshotVolumeOwnership(name, snapshotID, docker) != DockerVolumeOwnership::owned)
        co_return false;
    co_await removeDockerVolume(docker, name);
    co_return true;
}

}

namespace LocalSnapshotResourceManager {

QCoro::Task<LocalSnapshotResourceInventory> inspect(QList<Connection> connections, std::stop_token stop)
{
    QString docker;
    try {
        docker = co_await requireDocker(stop);
    } catch (const Error &) {
        co_return { .snapshots = savedSnapshots(connections, State::dockerUnavailable) };
    }

    LocalSnapshotResourceInventory inventory { .dockerAvailable = true,
                                               .snapshots = savedSnapshots(connections, State::inspectionFailed) };
    Listing listing;
    try {
        listing.containers = co_await listSnapshotContainers(docker, stop);
        listing.volumes = co_await listSnapshotVolumes(docker, stop);
    } catch (const Error &error) {
        inventory.inspectionError = error.message();
        co_return inventory;
    }
    // Docker measures everything that it holds, which takes long, so it is not asked in vain.
    if (!listing.containers.isEmpty() || !listing.volumes.isEmpty())
        listing.diskUsage = co_await emptyOnFailure(volumeDiskUsage(docker, stop));

    QList<QUuid> claimed;
    for (ManagedLocalSnapshotResource &snapshot : inventory.snapshots) {
        if (!isDockerSnapshot(snapshot.connection))
            continue;
        claimed << snapshot.connection.managedSnapshot->snapshotID;
        snapshot.state = co_await containerState(*snapshot.connection.managedSnapshot, docker, stop);
        addImageAndSize(snapshot, listing);
    }
    inventory.orphanedResources = co_await findOrphans(listing, claimed, docker, stop);
    co_return inventory;
}

QCoro::Task<CleanUpCounts> cleanUpOrphans(QList<Orphan> orphans)
{
    const QString docker = co_await requireDocker();
    std::ranges::stable_sort(orphans, {}, &Orphan::kind); // a volume cannot go while a container holds it
    CleanUpCounts counts;
    for (const Orphan &orphan : std::as_const(orphans)) {
        const auto remove = orphan.kind == Orphan::Kind::container ? removeOwnContainer : removeOwnVolume;
        if (orphan.cleanupEligible() && orphan.snapshotID && co_await remove(orphan.name, *orphan.snapshotID, docker))
            ++counts.removed;
        else
            ++counts.skipped;
    }
    co_return counts;
}

}

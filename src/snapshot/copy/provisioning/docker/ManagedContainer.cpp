#include "snapshot/copy/provisioning/docker/ManagedContainer.h"

#include "connections/ConnectionSession.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"
#include "snapshot/copy/provisioning/docker/ContainerServer.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "snapshot/copy/provisioning/docker/DockerOwnership.h"
#include "snapshot/copy/provisioning/docker/DockerQueries.h"

using namespace std::chrono_literals;

namespace {

using Failure = LocalSnapshotProvisioningError;

/// A volume without labels counts only while the snapshot's own container has it as its data volume.
QCoro::Task<bool> ownsVolume(ManagedSnapshotMetadata metadata, std::optional<VerifiedDockerContainer> container,
                             QString docker)
{
    if (!metadata.dockerVolume)
        co_return false;
    const QString volume = *metadata.dockerVolume;
    const DockerVolumeOwnership ownership = co_await snapshotVolumeOwnership(volume, metadata.snapshotID, docker);
    if (ownership != DockerVolumeOwnership::unlabeled)
        co_return ownership == DockerVolumeOwnership::owned;
    if (container && volume == dataVolumeName(*metadata.dockerContainer)
        && (co_await mountedVolumeNames(container->id, docker)).contains(volume))
        co_return true;
    throw ResourceOwnershipUnverified("legacy Docker volume " + volume);
}

}

QCoro::Task<> startManagedSnapshotContainer(Connection connection, std::optional<QString> password,
                                            std::stop_token stop)
{
    if (!isDockerSnapshot(connection))
        co_return;
    const QString docker = co_await requireDocker(stop);
    const auto container = co_await verifiedSnapshotContainer(connection.managedSnapshot->snapshotID, docker, stop);
    if (!container)
        throw SnapshotProcessError::failed(
            "docker", 1,
            "The managed Local Snapshot container no longer exists. Delete this snapshot connection or recreate it.");
    if (!password)
        throw Error("The key ring did not give the password of this snapshot. Unlock or start the key ring and try "
                    "again. If the password is gone, delete the snapshot and create it again.");
    if (!container->isRunning)
        co_await runDocker(docker, { "start", container->id }, 60s, stop);

    const QString published = co_await describePublishedPort(container->id, docker, stop);
    if (parsePublishedPort(published) != connection.port)
        throw Failure::dockerPortUnavailable(
            QString("Expected 127.0.0.1:%1, got %2.").arg(connection.port).arg(published));
    co_await disconnectQuietly(co_await waitForPostgreSQL(container->id, connection, *password, stop));
}

QCoro::Task<> stopManagedSnapshotContainer(Connection connection)
{
    if (!isDockerSnapshot(connection))
        co_return;
    const QString docker = co_await requireDocker();
    if (const auto container = co_await verifiedSnapshotContainer(connection.managedSnapshot->snapshotID, docker))
        co_await runDocker(docker, { "stop", "-t", "3", container->id }, 20s);
}

QCoro::Task<> removeManagedDockerResources(ManagedSnapshotMetadata metadata)
{
    if (!metadata.dockerContainer)
        throw Failure::dockerUnavailable();
    const QString docker = co_await requireDocker();
    std::optional<VerifiedDockerContainer> container;
    try {
        container = co_await verifiedSnapshotContainer(metadata.snapshotID, docker);
    } catch (const ResourceOwnershipUnverified &) {
        // It stays, and the volume is judged by its own labels.
    }
    const bool removesVolume = co_await ownsVolume(metadata, container, docker);
    if (container)
        co_await removeDockerContainer(docker, container->id);
    if (removesVolume)
        co_await removeDockerVolume(docker, *metadata.dockerVolume);
}

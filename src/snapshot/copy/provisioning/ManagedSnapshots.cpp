#include "snapshot/copy/provisioning/ManagedSnapshots.h"

#include "connections/ConnectionManager.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "platform/Log.h"
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"
#include "snapshot/copy/provisioning/UnfinishedSnapshots.h"
#include "snapshot/copy/provisioning/docker/ManagedContainer.h"

QCoro::Task<> registerProvisionedDestination(ProvisionedSnapshotDestination destination, ConnectionManager *manager)
{
    co_await awaitFor(manager, ConnectionSecrets::store(destination.connection, { destination.password }));
    std::exception_ptr failure;
    try {
        // First, so that a saved snapshot is never taken for the remains of one.
        forgetUnfinishedSnapshot(destination.metadata().snapshotID);
        manager->saveConnection(destination.connection);
        co_return;
    } catch (const std::exception &) {
        failure = std::current_exception();
    }
    co_await ConnectionSecrets::removeAll(destination.connection.id);
    std::rethrow_exception(failure);
}

QCoro::Task<> discardProvisionedDestination(ProvisionedSnapshotDestination destination)
{
    return isDockerSnapshot(destination.connection)
        ? removeManagedDockerResources(destination.metadata())
        : dropManagedLocalDatabase(destination.connection, destination.password);
}

QCoro::Task<> deleteManagedSnapshotConnection(Connection connection, ConnectionManager *manager)
{
    if (isDockerSnapshot(connection)) {
        co_await awaitFor(manager, removeManagedDockerResources(*connection.managedSnapshot));
    } else if (connection.managedSnapshot) {
        const ConnectionSecrets secrets = co_await awaitFor(manager, ConnectionSecrets::read(connection));
        co_await awaitFor(manager, dropManagedLocalDatabase(connection, secrets.password));
    }
    manager->deleteConnection(connection.id);
    try {
        // Nobody reads them any more, but copies once kept theirs.
        co_await awaitFor(manager, keychainDeleteAll("brindle.local-snapshot.transform-key."));
    } catch (const KeychainError &error) {
        logError("LocalSnapshot", error.message());
    }
}

QCoro::Task<> startManagedSnapshot(Connection connection, std::stop_token stop)
{
    if (!isDockerSnapshot(connection))
        co_return;
    const ConnectionSecrets secrets = co_await ConnectionSecrets::read(connection, stop);
    co_await startManagedSnapshotContainer(connection, secrets.password, stop);
}

QCoro::Task<> stopManagedSnapshot(Connection connection, ConnectionManager *manager)
{
    if (!isDockerSnapshot(connection))
        co_return;
    if (manager->activeConnection() && manager->activeConnection()->id == connection.id) {
        const auto leave
            = co_await awaitFor(manager, manager->confirmLeaving("“" + connection.name + "” was not stopped"));
        if (!leave)
            throw UserCancelled();
        co_await manager->disconnect();
    }
    co_await stopManagedSnapshotContainer(connection);
}

QCoro::Task<> stopManagedSnapshotContainers(QList<Connection> connections)
{
    std::vector<QCoro::Task<>> stops;
    for (const Connection &connection : connections)
        stops.push_back(stopManagedSnapshotContainer(connection));
    for (QCoro::Task<> &stop : stops) {
        try {
            co_await stop;
        } catch (const std::exception &error) {
            logError("LocalSnapshot", "Failed to stop a container: " + errorMessage(error));
        }
    }
}

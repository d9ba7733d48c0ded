#pragma once

// What ties a snapshot's saved connection to its container or its database.

#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"

#include <QCoroTask>
#include <stop_token>

class ConnectionManager;

/// Saves the password and then the connection. After a failure neither is there, but the destination still is.
QCoro::Task<> registerProvisionedDestination(ProvisionedSnapshotDestination destination, ConnectionManager *manager);

/// Removes the container with its volume, or the database, of a destination that was not registered.
QCoro::Task<> discardProvisionedDestination(ProvisionedSnapshotDestination destination);

/// What the snapshot occupies goes first, so that after a failure its connection is there for another try.
QCoro::Task<> deleteManagedSnapshotConnection(Connection connection, ConnectionManager *manager);

// These two do nothing for a snapshot that does not live in Docker.

/// Returns when its server answers.
QCoro::Task<> startManagedSnapshot(Connection connection, std::stop_token stop = {});
/// Disconnects first if it is the open connection. Throws UserCancelled when the user keeps unfinished work there.
QCoro::Task<> stopManagedSnapshot(Connection connection, ConnectionManager *manager);

/// For quitting: those of all Docker snapshots among `connections`, side by side. Failures are only logged.
QCoro::Task<> stopManagedSnapshotContainers(QList<Connection> connections);

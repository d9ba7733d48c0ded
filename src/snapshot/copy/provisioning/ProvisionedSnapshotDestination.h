#pragma once

#include "model/connection/Connection.h"

/// A new, empty database that Brindle has made for one snapshot. Its holder registers or discards it.
struct ProvisionedSnapshotDestination {
    /// Not saved yet. Its `managedSnapshot` is present.
    Connection connection;
    QString password;

    const ManagedSnapshotMetadata &metadata() const { return connection.managedSnapshot.value(); }
};

inline bool isDockerSnapshot(const Connection &connection)
{
    return connection.managedSnapshot
        && connection.managedSnapshot->backend == ManagedSnapshotMetadata::Backend::docker;
}

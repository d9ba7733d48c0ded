#pragma once

// The later life of a snapshot's container. Starting and stopping do nothing for any other kind of connection.

#include "model/connection/Connection.h"

#include <QCoroTask>
#include <stop_token>

/// Returns when its server answers on the saved port.
QCoro::Task<> startManagedSnapshotContainer(Connection connection, std::optional<QString> password,
                                            std::stop_token stop = {});

/// A container that is gone is no failure.
QCoro::Task<> stopManagedSnapshotContainer(Connection connection);

/// Removes container and volume as far as they prove to be the snapshot's own.
QCoro::Task<> removeManagedDockerResources(ManagedSnapshotMetadata metadata);

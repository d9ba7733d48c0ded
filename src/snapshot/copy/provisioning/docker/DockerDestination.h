#pragma once

#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/copy/provisioning/SnapshotPostgreSQLRuntime.h"

#include <QCoroTask>
#include <stop_token>

/// A volume and a running container whose server answers on a port of 127.0.0.1, with a password of its own. A failure
/// or a stop leaves neither, or else ends with `managedCleanupFailed`.
QCoro::Task<ProvisionedSnapshotDestination> provisionDockerDestination(QUuid sourceConnectionID,
                                                                       SnapshotPostgreSQLRuntime runtime,
                                                                       QSet<QString> requiredExtensions, QString name,
                                                                       std::stop_token stop = {});

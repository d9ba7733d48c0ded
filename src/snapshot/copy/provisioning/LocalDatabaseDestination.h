#pragma once

#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"

#include <QCoroTask>
#include <QSet>
#include <stop_token>

/// "localhost", "127.0.0.1" or "::1".
bool isLocalHostName(const QString &host);

/// A writable PostgreSQL connection to this machine, without SSH, for development or local use.
bool canHoldSnapshotDatabases(const Connection &server);

/// Creates a database on `server` and marks it as the snapshot's with a comment. A failure or a stop leaves nothing.
QCoro::Task<ProvisionedSnapshotDestination>
provisionLocalDatabaseDestination(QUuid sourceConnectionID, int sourceMajorVersion, QSet<QString> requiredExtensions,
                                  Connection server, std::optional<QString> password, QString name,
                                  std::stop_token stop = {});

/// Ends the database's sessions and drops it, once it has proved to be the snapshot's own; else throws
/// ResourceOwnershipUnverified. One that is gone already is no failure.
QCoro::Task<> dropManagedLocalDatabase(Connection snapshot, std::optional<QString> password);

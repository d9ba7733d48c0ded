#pragma once

#include "platform/Error.h"

#include <QStringList>

/// Why a destination could not be made, started, stopped or removed.
class LocalSnapshotProvisioningError final : public Error {
public:
    static LocalSnapshotProvisioningError dockerPortUnavailable(const QString &answer);
    static LocalSnapshotProvisioningError localDatabaseCreationFailed(const QString &reason);
    static LocalSnapshotProvisioningError unsupportedDockerExtensions(const QStringList &missing);
    static LocalSnapshotProvisioningError localServerTooOld(int source, int destination);
    static LocalSnapshotProvisioningError unsupportedLocalExtensions(const QStringList &missing);
    static LocalSnapshotProvisioningError unsupportedSupabaseMajor(int majorVersion);
    static LocalSnapshotProvisioningError managedCleanupFailed(const QString &reason);
    static LocalSnapshotProvisioningError dockerUnavailable();
    static LocalSnapshotProvisioningError dockerDidNotBecomeReady();
    static LocalSnapshotProvisioningError dockerContainerDied(const QString &endOfLog);
    static LocalSnapshotProvisioningError invalidSourceVersion();
    static LocalSnapshotProvisioningError invalidLocalServer();
    static LocalSnapshotProvisioningError supabaseAutomaticLocalUnsupported();

private:
    explicit LocalSnapshotProvisioningError(QString message) : Error(std::move(message)) { }
};

/// Nothing proves that a container, a volume or a database is the snapshot's own, so it was left as it is.
class ResourceOwnershipUnverified final : public Error {
public:
    /// Such as "Docker volume " and its name.
    explicit ResourceOwnershipUnverified(const QString &resource);
};

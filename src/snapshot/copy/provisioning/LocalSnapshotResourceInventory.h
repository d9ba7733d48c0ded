#pragma once

#include "model/connection/Connection.h"

enum class LocalSnapshotResourceState {
    running,
    stopped,
    missing,
    dockerUnavailable,
    /// It exists, but its labels do not prove that it belongs to the snapshot.
    ownershipMismatch,
    /// Docker answered, but the answer was of no use.
    inspectionFailed,
    /// On a local server; Docker has no part in it.
    localDatabase,
};

/// A saved snapshot, with what was found of it.
struct ManagedLocalSnapshotResource {
    Connection connection;
    LocalSnapshotResourceState state = LocalSnapshotResourceState::missing;
    std::optional<QString> image;
    std::optional<qint64> diskBytes;

    bool operator==(const ManagedLocalSnapshotResource &) const = default;
};

/// A container or volume with our labels for which no connection is saved.
struct OrphanLocalSnapshotResource {
    enum class Kind { container, volume };

    Kind kind = Kind::container;
    QString name;
    /// Absent when the label is missing or holds no identifier.
    std::optional<QUuid> snapshotID;
    LocalSnapshotResourceState state = LocalSnapshotResourceState::stopped;
    std::optional<qint64> diskBytes;
    /// Why the clean-up must leave it alone, for the user.
    std::optional<QString> cleanupBlockReason;

    bool cleanupEligible() const { return !cleanupBlockReason; }
    bool operator==(const OrphanLocalSnapshotResource &) const = default;
};

struct LocalSnapshotResourceInventory {
    bool dockerAvailable = false;
    /// The newest first.
    QList<ManagedLocalSnapshotResource> snapshots;
    /// Containers before volumes, each by name.
    QList<OrphanLocalSnapshotResource> orphanedResources;
    std::optional<QString> inspectionError;

    qint64 managedDiskBytes() const
    {
        qint64 total = 0;
        for (const ManagedLocalSnapshotResource &snapshot : snapshots)
            total += snapshot.diskBytes.value_or(0);
        return total;
    }

    qint64 reclaimableDiskBytes() const
    {
        qint64 total = 0;
        for (const OrphanLocalSnapshotResource &orphan : orphanedResources)
            total += orphan.cleanupEligible() ? orphan.diskBytes.value_or(0) : 0;
        return total;
    }

    bool operator==(const LocalSnapshotResourceInventory &) const = default;
};

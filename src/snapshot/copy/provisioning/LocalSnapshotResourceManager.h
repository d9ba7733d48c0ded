#pragma once

#include "snapshot/copy/provisioning/LocalSnapshotResourceInventory.h"

#include <QCoroTask>
#include <stop_token>

namespace LocalSnapshotResourceManager {

/// What has become of the snapshots among `connections`, and what Docker holds of ours that none of them claims. It
/// changes nothing and never fails: problems stand in the inventory, which after a stop is worth nothing.
QCoro::Task<LocalSnapshotResourceInventory> inspect(QList<Connection> connections, std::stop_token stop = {});

struct CleanUpCounts {
    int removed = 0;
    int skipped = 0;

    bool operator==(const CleanUpCounts &) const = default;
};

/// Removes those that are eligible and whose labels, read anew, still prove them ours. Any failure of Docker ends it;
/// what was removed until then stays removed.
QCoro::Task<CleanUpCounts> cleanUpOrphans(QList<OrphanLocalSnapshotResource> orphans);

}

#pragma once

#include "model/SnapshotRoot.h"

#include <QStringList>
#include <stop_token>

class PostgreSQLEngine;

/// How to keep the triggers and rules of a table and its partitions quiet while it is filled: they would write again
/// what the copy brings, or change it. All statements are for the copy's transaction.
struct SnapshotTriggers {
    /// Blocks.
    static SnapshotTriggers of(const SnapshotTableID &table, PostgreSQLEngine &destination,
                               const std::stop_token &stop);

    /// Those of the database, which fire for each ALTER TABLE of the copy. Only their owner can disable them. Blocks.
    static SnapshotTriggers ofCommands(PostgreSQLEngine &destination, const std::stop_token &stop);

    QStringList disabling;
    /// Back to the mode that each had. The server refuses them while checks are still deferred.
    QStringList restoring;
    /// Only its owner can disable a trigger. The others keep quiet for a session that poses as a replica.
    bool needsReplicaRole = false;
};

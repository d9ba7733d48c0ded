#pragma once

#include <QCoroTask>
#include <optional>

/// What this machine offers for making a destination.
struct LocalSnapshotCapabilities {
    bool dockerAvailable = false;
    /// A `pg_dump` and `psql` that are new enough for the source.
    bool hostPostgreSQLToolsAvailable = false;

    /// Never fails. Without the source's version any tools count.
    static QCoro::Task<LocalSnapshotCapabilities> detect(std::optional<int> sourceMajorVersion = {});

    bool operator==(const LocalSnapshotCapabilities &) const = default;
};

#pragma once

#include "model/connection/Connection.h"

#include <QSet>

enum class SnapshotPostgreSQLProvider { vanilla, supabase };

/// The server that a container must run to take the source's schema.
struct SnapshotPostgreSQLRuntime {
    SnapshotPostgreSQLProvider provider = SnapshotPostgreSQLProvider::vanilla;
    /// The source's.
    int majorVersion = 0;
    QString dockerImage;
    QString bootstrapUser;
    QString bootstrapDatabase;

    /// Throws LocalSnapshotProvisioningError for a Supabase source of a version that has no image.
    static SnapshotPostgreSQLRuntime resolve(const Connection &source, int majorVersion,
                                             const QSet<QString> &extensions);

    bool isSupabase() const { return provider == SnapshotPostgreSQLProvider::supabase; }
    bool operator==(const SnapshotPostgreSQLRuntime &) const = default;
};

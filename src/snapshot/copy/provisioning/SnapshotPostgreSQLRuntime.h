#pragma once

#include "model/connection/Connection.h"

#include <QSet>

/// Told by its host or its extensions.
bool isSupabaseDatabase(const Connection &connection, const QSet<QString> &extensions);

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

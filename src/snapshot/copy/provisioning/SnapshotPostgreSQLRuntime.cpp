#include "snapshot/copy/provisioning/SnapshotPostgreSQLRuntime.h"

#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"

namespace {

QString supabaseImage(int majorVersion)
{
    switch (majorVersion) {
    case 15: return "supabase/postgres:15.14.1.173";
    case 17: return "supabase/postgres:17.6.1.173";
    default: throw LocalSnapshotProvisioningError::unsupportedSupabaseMajor(majorVersion);
    }
}

}

bool isSupabaseDatabase(const Connection &connection, const QSet<QString> &extensions)
{
    const QString host = connection.host.toLower();
    return host.endsWith(".supabase.co") || host.contains(".pooler.supabase.co")
        || extensions.contains("supabase_vault");
}

SnapshotPostgreSQLRuntime SnapshotPostgreSQLRuntime::resolve(const Connection &source, int majorVersion,
                                                             const QSet<QString> &extensions)
{
    if (isSupabaseDatabase(source, extensions))
        return { SnapshotPostgreSQLProvider::supabase, majorVersion, supabaseImage(majorVersion), "postgres",
                 "postgres" };
    const QString image = extensions.contains("postgis")
        ? QString("postgis/postgis:%1-%2-alpine").arg(majorVersion).arg(majorVersion < 18 ? "3.5" : "3.6")
        : QString("postgres:%1-alpine").arg(majorVersion);
    return { SnapshotPostgreSQLProvider::vanilla, majorVersion, image, "brindle", "brindle_snapshot" };
}

#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"

using Failure = LocalSnapshotProvisioningError;

Failure Failure::dockerPortUnavailable(const QString &answer)
{
    return Failure("Brindle could not determine the Docker PostgreSQL port from: " + answer);
}

Failure Failure::localDatabaseCreationFailed(const QString &reason)
{
    return Failure("Could not create the local PostgreSQL snapshot database: " + reason);
}

Failure Failure::unsupportedDockerExtensions(const QStringList &missing)
{
    return Failure("The automatic Docker image does not provide required PostgreSQL extensions: " + missing.join(", ")
                   + ". Use a compatible Local PostgreSQL server or Existing connection.");
}

Failure Failure::localServerTooOld(int source, int destination)
{
    return Failure(QString("The selected local PostgreSQL server is version %1, older than the source version %2. "
                           "Choose Docker or a same/newer local server.")
                       .arg(destination)
                       .arg(source));
}

Failure Failure::unsupportedLocalExtensions(const QStringList &missing)
{
    return Failure("The selected local PostgreSQL server does not provide required extensions: " + missing.join(", ")
                   + ". Choose Docker or another server.");
}

Failure Failure::unsupportedSupabaseMajor(int majorVersion)
{
    return Failure(QString("Supabase Local Snapshot currently supports PostgreSQL 15 and 17 runtimes. This source "
                           "reports PostgreSQL %1.")
                       .arg(majorVersion));
}

Failure Failure::managedCleanupFailed(const QString &reason)
{
    return Failure("Brindle could not fully clean up managed Local Snapshot resources: " + reason);
}

Failure Failure::dockerUnavailable()
{
    return Failure("Docker is not available. Start Docker and make sure that you may use it, or choose Local "
                   "PostgreSQL / Existing connection.");
}

Failure Failure::dockerDidNotBecomeReady()
{
    return Failure("The managed PostgreSQL container started but did not become ready.");
}

Failure Failure::dockerContainerDied(const QString &endOfLog)
{
    return Failure("The managed PostgreSQL container has stopped by itself."
                   + (endOfLog.isEmpty() ? QString() : " Its log ends with:\n" + endOfLog));
}

Failure Failure::invalidSourceVersion()
{
    return Failure("Brindle could not determine the source PostgreSQL major version.");
}

Failure Failure::invalidLocalServer()
{
    return Failure(
        "Automatic Local PostgreSQL requires a writable PostgreSQL connection on localhost/127.0.0.1 without SSH.");
}

Failure Failure::supabaseAutomaticLocalUnsupported()
{
    return Failure("Automatic Local PostgreSQL cannot safely bootstrap Supabase-managed schemas. Use Docker "
                   "(recommended) or an Existing local Supabase database.");
}

ResourceOwnershipUnverified::ResourceOwnershipUnverified(const QString &resource)
    : Error("Brindle refused to modify " + resource
            + " because it could not verify that the resource still belongs to this Local Snapshot. No unverified "
              "resource was changed.")
{
}

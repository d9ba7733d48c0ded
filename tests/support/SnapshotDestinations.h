#pragma once

#include "platform/files/Files.h"
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"
#include "snapshot/copy/provisioning/docker/DockerDestination.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

/// Of the tests' servers and of their image.
inline int installedMajorVersion()
{
    static const int major
        = PostgreSQLServer::query(PostgreSQLServer::createDatabase(), "SHOW server_version_num").toInt() / 10'000;
    return major;
}

inline SnapshotPostgreSQLRuntime runtimeFor(const QSet<QString> &extensions = {})
{
    return SnapshotPostgreSQLRuntime::resolve({}, installedMajorVersion(), extensions);
}

inline ProvisionedSnapshotDestination newContainer(const SnapshotPostgreSQLRuntime &runtime = runtimeFor())
{
    return wait(provisionDockerDestination(QUuid::createUuid(), runtime, { "plpgsql", "pgcrypto" }, "Copy"));
}

inline ProvisionedSnapshotDestination newDatabaseOn(const TestDatabase &server)
{
    return wait(provisionLocalDatabaseDestination(QUuid::createUuid(), installedMajorVersion(), { "pgcrypto" },
                                                  server.connection, server.password, "Copy"));
}

inline QString queryIn(const ProvisionedSnapshotDestination &destination, const QString &sql)
{
    return PostgreSQLServer::query({ destination.connection, destination.password }, sql);
}

/// Gives its path.
inline QString writeScript(const QString &path, const QByteArray &commands)
{
    writeFileAtomically(path, "#!/bin/sh\n" + commands + '\n');
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return path;
}

#include "snapshot/copy/provisioning/LocalSnapshotCapabilities.h"

#include "snapshot/copy/provisioning/clone/PostgreSQLToolchain.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"

QCoro::Task<LocalSnapshotCapabilities> LocalSnapshotCapabilities::detect(std::optional<int> sourceMajorVersion)
{
    auto docker = isDockerAvailable();
    const bool hasTools = (co_await PostgreSQLToolchain::locate(sourceMajorVersion)).has_value();
    co_return LocalSnapshotCapabilities { co_await docker, hasTools };
}

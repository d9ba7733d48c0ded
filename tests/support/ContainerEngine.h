#pragma once

#include "platform/process/ChildProcess.h"
#include "support/Testing.h"

#include <QStandardPaths>
#include <unistd.h>

/// The run's private container engine; see servers/containers.
namespace ContainerEngine {

/// A test that needs it is skipped, aloud, where this is false.
inline bool canRun() { return geteuid() == 0; }

/// Starts it if need be, and points every `docker` that this program starts at it.
inline void use()
{
    qputenv("DOCKER_HOST", "unix://" + TestRun::sharedServer("containers").folder.toUtf8() + "/docker.sock");
}

/// What the real client prints. Throws when it fails.
inline QString docker(const QStringList &arguments)
{
    use();
    const auto result = wait(ChildProcess { .executable = QStandardPaths::findExecutable("docker"),
                                            .arguments = arguments,
                                            .timeout = std::chrono::minutes(2) }
                                 .run());
    if (result.exitCode != 0)
        throw Error(result.standardError);
    return result.standardOutput.trimmed();
}

}

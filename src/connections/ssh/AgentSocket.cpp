#include "connections/ssh/AgentSocket.h"

#include "platform/waiting/Await.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"
#include "platform/process/ChildProcess.h"

namespace {

constexpr auto variable = "SSH_AUTH_SOCK";

QCoro::Task<QString> socketOfDesktopSession()
{
    const ChildProcess systemctl { .executable = "/usr/bin/systemctl",
                                   .arguments = { "--user", "show-environment" },
                                   .timeout = std::chrono::seconds(5) };
    try {
        const ChildProcess::Result result = co_await asTask(systemctl.run());
        for (const QString &line : QString::fromUtf8(result.standardOutput).split('\n')) {
            if (line.section('=', 0, 0) == variable)
                co_return line.section('=', 1).trimmed();
        }
    } catch (const ChildProcessError &error) {
        logInfo("SSH", "The desktop session was not asked for its agent: " + error.message());
    }
    co_return {};
}

}

QCoro::Task<QString> chooseAgentSocket(std::optional<QString> configured)
{
    // Read before it is first set below, so that one connection's agent does not become the next one's default.
    static const QString socketAtStart = qEnvironmentVariable(variable);
    QString path = configured ? expandTilde(*configured) : socketAtStart;
    if (path.isEmpty())
        path = co_await socketOfDesktopSession();
    if (!path.isEmpty())
        qputenv(variable, path.toUtf8());
    co_return path;
}

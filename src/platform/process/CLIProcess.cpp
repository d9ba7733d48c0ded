#include "platform/process/CLIProcess.h"

#include "platform/waiting/Await.h"

static QString messageOf(const ChildProcessError &error, std::chrono::milliseconds timeout, const QString &complaint)
{
    using enum ChildProcessError::Kind;
    switch (error.kind()) {
    case launchFailed: return "Could not launch CLI: " + error.detail();
    case outputTooLarge: return "The CLI " + error.detail() + " exceeded Brindle's safety limit.";
    case timedOut:
        return QString("The CLI request timed out after %1 seconds.").arg(double(timeout.count()) / 1000)
            + (complaint.isEmpty() ? "" : " The program's last message: " + complaint);
    case cancelled: break;
    }
    return "The CLI request was cancelled.";
}

CLIProviderError::CLIProviderError(const ChildProcessError &error, std::chrono::milliseconds timeout,
                                   const QString &complaint)
    : Error(messageOf(error, timeout, complaint)),
      m_isCancellation(error.isCancellation())
{
}

CLIProviderError CLIProviderError::executableNotFound(const QString &name)
{
    return CLIProviderError(name + " was not found. Install it or choose its executable in Settings.");
}

CLIProviderError CLIProviderError::unsupportedCLI(const QString &message) { return CLIProviderError(message); }

CLIProviderError CLIProviderError::commandFailed(const QString &name, int exitCode, const QString &detail)
{
    return CLIProviderError(name + " exited with code " + QString::number(exitCode) + ": " + detail);
}

CLIProviderError CLIProviderError::invalidOutput(const QString &name)
{
    return CLIProviderError(name + " returned an invalid response.");
}

CLIProviderError CLIProviderError::invalidModel()
{
    return CLIProviderError("Model identifiers must contain at most 256 characters and no control characters.");
}

QCoro::Task<ChildProcess::Result> runCLIProcess(ChildProcess request, std::stop_token stop)
{
    try {
        co_return co_await asTask(request.run(stop));
    } catch (const ChildProcessError &error) {
        throw CLIProviderError(error, request.timeout);
    }
}

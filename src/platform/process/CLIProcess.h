#pragma once

#include "platform/process/ChildProcess.h"

#include <QCoroTask>

/// Why a command-line program that the user has installed gave no answer. `name` is the program's, as it is shown.
class CLIProviderError final : public Error {
public:
    static CLIProviderError executableNotFound(const QString &name);
    static CLIProviderError unsupportedCLI(const QString &message);
    static CLIProviderError commandFailed(const QString &name, int exitCode, const QString &detail);
    static CLIProviderError invalidOutput(const QString &name);
    static CLIProviderError invalidModel();
    /// The run itself failed; `timeout` is the limit that it had, and `complaint` what the program said last.
    CLIProviderError(const ChildProcessError &error, std::chrono::milliseconds timeout, const QString &complaint = {});

    bool isCancellation() const override { return m_isCancellation; }

private:
    explicit CLIProviderError(QString message) : Error(std::move(message)) { }

    bool m_isCancellation = false;
};

/// `ChildProcess::run`, failing with CLIProviderError.
QCoro::Task<ChildProcess::Result> runCLIProcess(ChildProcess request, std::stop_token stop = {});

#pragma once

#include "platform/Error.h"

#include <QFuture>
#include <QProcessEnvironment>
#include <chrono>
#include <functional>
#include <stop_token>

class PseudoTerminal;

class ChildProcessError final : public Error {
public:
    enum class Kind { launchFailed, outputTooLarge, timedOut, cancelled };

    /// `detail` is the system's reason for `launchFailed`, "stdout" or "stderr" for `outputTooLarge`, and for `timedOut`
    /// what the program had written to stderr.
    explicit ChildProcessError(Kind kind, const QString &detail = {});

    Kind kind() const { return m_kind; }
    const QString &detail() const { return m_detail; }
    bool isCancellation() const override { return m_kind == Kind::cancelled; }

private:
    Kind m_kind;
    QString m_detail;
};

/// One run of another program, in a session and process group of its own and with no descriptors of ours but 0, 1 and 2.
struct ChildProcess {
    struct Result {
        /// 128 plus the signal's number when a signal ended it.
        int exitCode = 0;
        QByteArray standardOutput;
        QByteArray standardError;
        /// As `waitpid` gave it.
        int waitStatus = 0;
    };

    /// A path: PATH is not searched.
    QString executable;
    QStringList arguments;
    /// A child that does not read it all has not failed for that.
    QByteArray standardInput;
    /// All that the child gets.
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    std::chrono::milliseconds timeout = std::chrono::seconds(30);
    std::optional<QString> workingDirectory;
    qsizetype stdoutLimit = 16 << 20;
    qsizetype stderrLimit = 1 << 20;
    /// Called on the run's own thread.
    std::function<void(QByteArrayView)> onStdoutChunk;
    /// Between SIGTERM and SIGKILL.
    std::chrono::milliseconds gracePeriod = std::chrono::milliseconds(500);
    /// Cuts the grace period short.
    std::stop_token endOfGrace;
    /// With one, it is the child's controlling terminal and all three of its streams, and the caller reads it. The run
    /// lets go of it once the child has started. There is then no limit of time, and a stop gives a result too.
    std::shared_ptr<const PseudoTerminal> terminal;

    /// An exit code other than 0 is a result. A stop, the time limit or too much output end the whole group, with
    /// SIGTERM and after the grace period SIGKILL, and then fail with ChildProcessError.
    QFuture<Result> run(std::stop_token stop = {}) const;

    /// Runs them all at once, each reading what the one before writes; that never passes through this program. Each
    /// ends by itself, as with `run`.
    static QList<QFuture<Result>> runPipeline(const QList<ChildProcess> &programs, std::stop_token stop = {});

    /// Stops every run and returns when the children are gone. Done by itself when the application object ends.
    static void endAll();
};

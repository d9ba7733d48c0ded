#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"

#include "platform/waiting/Await.h"
#include "platform/waiting/Stopping.h"
#include "platform/process/ChildProcess.h"
#include "platform/process/Docker.h"
#include "platform/process/Shell.h"
#include "platform/text/Redaction.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <csignal>

using namespace std::chrono_literals;

namespace {

QString nameOf(const SnapshotProcessSpec &program) { return QFileInfo(program.executable).fileName(); }

ChildProcess makeProcess(const SnapshotProcessSpec &program, std::chrono::milliseconds limit)
{
    if (!isExecutableFile(program.executable))
        throw SnapshotProcessError::executableNotFound(program.executable);
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // Either would hold over PGHOST, and send a schema to whichever server the user's shell was set up for.
    environment.remove("PGSERVICE");
    environment.remove("PGHOSTADDR");
    for (const auto &[name, value] : program.environment.asKeyValueRange())
        environment.insert(name, value);
    return { .executable = program.executable,
             .arguments = program.arguments,
             .environment = environmentWithDockerPATH(environment),
             .timeout = std::max(limit, 100ms),
             .gracePeriod = 5s };
}

SnapshotProcessError failureOf(const SnapshotProcessSpec &program, const ChildProcess::Result &result)
{
    static const QRegularExpression secretName("PASSWORD|SECRET|TOKEN|_KEY$|^PGPASSFILE$",
                                               QRegularExpression::CaseInsensitiveOption);
    QString text = QString::fromUtf8(result.standardError);
    for (const auto &[name, value] : program.environment.asKeyValueRange()) {
        if (name.contains(secretName) && value.size() > 3)
            text.replace(value, "[REDACTED]");
    }
    text = maskURLCredentials(text).trimmed().left(2000);
    return SnapshotProcessError::failed(program.place + nameOf(program), result.exitCode,
                                        text.isEmpty() ? "No diagnostic was returned." : text);
}

[[noreturn]] void throwAsOwn(const ChildProcessError &error, const QString &name)
{
    switch (error.kind()) {
    case ChildProcessError::Kind::launchFailed: throw SnapshotProcessError::launchFailed(error.detail());
    case ChildProcessError::Kind::timedOut: throw SnapshotProcessError::timedOut(name);
    case ChildProcessError::Kind::cancelled: throw UserCancelled();
    case ChildProcessError::Kind::outputTooLarge: break;
    }
    throw error;
}

/// As a program ends whose reader has given up.
bool hasLostItsReader(const ChildProcess::Result &result)
{
    return result.exitCode == 128 + SIGPIPE || result.standardError.toLower().contains("broken pipe");
}

}

SnapshotProcessError SnapshotProcessError::executableNotFound(const QString &path)
{
    return { Kind::executableNotFound, "Required executable not found: " + path + '.' };
}

SnapshotProcessError SnapshotProcessError::launchFailed(const QString &reason)
{
    return { Kind::launchFailed, "Could not start Local Snapshot helper process: " + reason };
}

SnapshotProcessError SnapshotProcessError::failed(const QString &program, int exitCode, const QString &diagnostic)
{
    return { Kind::failed, QString("%1 exited with code %2: %3").arg(program, QString::number(exitCode), diagnostic) };
}

SnapshotProcessError SnapshotProcessError::timedOut(const QString &program)
{
    return { Kind::timedOut, program + " did not finish before the Local Snapshot timeout." };
}

QCoro::Task<QString> SnapshotProcessRunner::run(SnapshotProcessSpec program, std::chrono::milliseconds limit,
                                                std::stop_token stop)
{
    throwIfStopped(stop);
    try {
        const ChildProcess::Result result = co_await asTask(makeProcess(program, limit).run(stop));
        if (result.exitCode != 0)
            throw failureOf(program, result);
        co_return QString::fromUtf8(result.standardOutput);
    } catch (const ChildProcessError &error) {
        throwAsOwn(error, nameOf(program));
    }
}

QCoro::Task<> SnapshotProcessRunner::runSchemaPipeline(QList<SnapshotProcessSpec> programs,
                                                       std::chrono::milliseconds limit, std::stop_token stop)
{
    throwIfStopped(stop);
    QList<ChildProcess> children;
    for (const SnapshotProcessSpec &program : programs)
        children << makeProcess(program, limit);

    QList<ChildProcess::Result> results;
    try {
        const auto runs = ChildProcess::runPipeline(children, stop);
        // All have ended before any failure is reported.
        for (const auto &run : runs)
            co_await FutureEnd { QFuture<void>(run) };
        for (const auto &run : runs)
            results << run.result();
    } catch (const ChildProcessError &error) {
        throwAsOwn(error, "pg_dump/psql schema pipeline");
    }

    std::optional<qsizetype> cause;
    for (qsizetype index = 0; index < results.size(); ++index) {
        if (results[index].exitCode != 0 && (!cause || hasLostItsReader(results[*cause])))
            cause = index;
    }
    if (cause)
        throw failureOf(programs[*cause], results[*cause]);
}

#include "terminal/presets/PresetRunner.h"

#include "platform/waiting/Await.h"
#include "platform/files/Files.h"
#include "platform/Log.h"
#include "platform/process/ChildProcess.h"
#include "platform/process/Docker.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QRegularExpression>
#include <QTimer>

using namespace std::chrono_literals;

namespace {

constexpr auto dockerPatience = 15s;

/// What it has printed; nothing when it has failed, took too long or was stopped.
QCoro::Task<std::optional<QString>> runDocker(QStringList words, std::stop_token stop = {},
                                              QDeadlineTimer deadline = QDeadlineTimer(dockerPatience))
{
    QString failure = "it is not installed";
    try {
        if (const auto docker = locateDocker()) {
            const ChildProcess request { .executable = *docker,
                                         .arguments = words,
                                         .environment
                                         = environmentWithDockerPATH(QProcessEnvironment::systemEnvironment(), docker),
                                         .timeout = std::chrono::milliseconds(deadline.remainingTime()) };
            const auto result = co_await asTask(request.run(stop));
            if (result.exitCode == 0)
                co_return QString::fromUtf8(result.standardOutput);
            failure = result.standardError.trimmed();
        }
    } catch (const ChildProcessError &error) {
        failure = error.message();
    }
    if (!stop.stop_requested())
        logError("PresetRunner", QString("docker %1 failed: %2").arg(words.join(' '), failure));
    co_return std::nullopt;
}

/// The port inside the container that is published as the connection's; else that port itself.
QCoro::Task<quint16> innerPort(Connection connection, std::stop_token stop, QDeadlineTimer deadline)
{
    const auto listing = co_await runDocker({ "port", *connection.dockerContainer }, stop, deadline);
    const QRegularExpression published(QString(R"((?m)^(\d+)/tcp -> .*:%1$)").arg(connection.port));
    const auto match = published.match(listing.value_or(""));
    co_return match.hasMatch() ? match.captured(1).toUShort() : quint16(connection.port);
}

/// Nobody else can read it at any time. Throws FileError.
void writePrivately(const CredentialsFile &credentials)
{
    const QByteArray content = credentials.content.toUtf8();
    QFile file(credentials.path);
    if (file.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered,
                  QFile::ReadOwner | QFile::WriteOwner)
        && file.write(content) == content.size())
        return;
    removeTemporaryItem(credentials.path);
    throw FileError(QString("Could not write %1: %2").arg(credentials.path, file.errorString()));
}

QCoro::Task<> hangUp(QStringList dockerWords) { co_await runDocker(dockerWords); }

QCoro::Task<> remove(CredentialsFile file)
{
    removeTemporaryItem(file.path);
    if (!file.container.isEmpty())
        co_await runDocker({ "exec", "-u", "root", file.container, "rm", "-f", file.pathInContainer });
}

/// As the user who started the clients: in a container even root cannot read the variables of others.
QStringList hangUpWords(const QString &container, const QProcessEnvironment &terminal, bool asRoot)
{
    const QString script = R"(cd /proc; for pid in [0-9]*; do grep -qs "$0" $pid/environ && kill -HUP $pid; done; :)";
    const QString mark = terminalMarkVariable + ('=' + terminal.value(terminalMarkVariable));
    return (asRoot ? QStringList { "exec", "-u", "root" } : QStringList { "exec" })
        + QStringList { container, "sh", "-c", script, mark };
}

}

QCoro::Task<QString> PresetRunner::prepare(CliPreset preset, TerminalLogin login, QProcessEnvironment terminal,
                                           QUuid sessionID)
{
    const std::stop_token stop = m_sessions[sessionID].stop.get_token();
    const QDeadlineTimer deadline(dockerPatience);
    if (hasContainer(login.connection) && (preset == CliPreset::mysql || preset == CliPreset::mongosh))
        login.loopbackPort = co_await awaitFor(this, innerPort(login.connection, stop, deadline));

    const auto [command, file] = makeCommand(preset, login);
    if (stop.stop_requested())
        co_return command;
    if (file)
        writePrivately(*file);
    if (hasContainer(login.connection))
        m_sessions[sessionID].hangUps << hangUpWords(*login.connection.dockerContainer, terminal,
                                                     file && !file->container.isEmpty());
    if (!file)
        co_return command;
    m_sessions[sessionID].files << *file;

    if (!file->container.isEmpty()
        && !co_await awaitFor(
            this, runDocker({ "cp", file->path, file->container + ':' + file->pathInContainer }, stop, deadline))) {
        launch(expire(sessionID, *file)); // a copy that came too late may have been made nevertheless
        if (stop.stop_requested())
            co_return command;
        throw Error(QString("Docker could not copy the login into the container “%1”.").arg(file->container));
    }
    QTimer::singleShot(m_fileLifetime, this, [this, sessionID, stop, file = *file] {
        if (!stop.stop_requested())
            launch(expire(sessionID, file));
    });
    co_return command;
}

/// The file stays listed until its copy is gone too, so that quitting meanwhile leaves none.
QCoro::Task<> PresetRunner::expire(QUuid sessionID, CredentialsFile file)
{
    co_await awaitFor(this, remove(file));
    if (m_sessions.contains(sessionID))
        m_sessions[sessionID].files.removeIf([&file](const CredentialsFile &each) { return each.path == file.path; });
}

QCoro::Task<> PresetRunner::cleanUp(QUuid sessionID)
{
    auto session = m_sessions.extract(sessionID);
    if (!session)
        co_return;
    session.mapped().stop.request_stop();
    std::vector<QCoro::Task<>> removals;
    for (const CredentialsFile &file : std::as_const(session.mapped().files))
        removals.push_back(remove(file));
    for (const QStringList &words : std::as_const(session.mapped().hangUps))
        removals.push_back(hangUp(words));
    for (QCoro::Task<> &removal : removals)
        co_await std::move(removal);
}

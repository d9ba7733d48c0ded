#include "snapshot/copy/provisioning/docker/DockerCommands.h"

#include "platform/waiting/Stopping.h"
#include "platform/process/Docker.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"

#include <QRegularExpression>

using namespace std::chrono_literals;

namespace {

/// Empty without a client, and after any failure.
QCoro::Task<QString> askDocker(QStringList arguments, std::chrono::seconds limit, std::stop_token stop)
{
    try {
        co_return (co_await runDocker(dockerClient(), arguments, limit, stop)).trimmed();
    } catch (const Error &) {
        co_return QString();
    }
}

}

QString dockerClient()
{
    const std::optional<QString> docker = locateDocker();
    if (!docker)
        throw LocalSnapshotProvisioningError::dockerUnavailable();
    return *docker;
}

QCoro::Task<bool> isDockerAvailable(std::stop_token stop)
{
    co_return !(co_await askDocker({ "info", "--format", "{{.ServerVersion}}" }, 8s, stop)).isEmpty();
}

QCoro::Task<QString> requireDocker(std::stop_token stop)
{
    if (co_await isDockerAvailable(stop))
        co_return dockerClient();
    throwIfStopped(stop);
    throw LocalSnapshotProvisioningError::dockerUnavailable();
}

QCoro::Task<QString> runDocker(QString docker, QStringList arguments, std::chrono::seconds limit, std::stop_token stop)
{
    return SnapshotProcessRunner::run({ docker, arguments }, limit, stop);
}

bool isMissingDockerResourceError(const std::exception &error)
{
    static const QRegularExpression wording("no such (object|container|volume)",
                                            QRegularExpression::CaseInsensitiveOption);
    const auto *ofProcess = dynamic_cast<const SnapshotProcessError *>(&error);
    return ofProcess && ofProcess->kind() == SnapshotProcessError::Kind::failed
        && ofProcess->message().contains(wording);
}

QCoro::Task<std::optional<QString>> lastWordsOf(QString container, std::stop_token stop)
{
    const QStringList question { "inspect", "--type", "container", "--format", "{{.State.Running}}", container };
    if (co_await askDocker(question, 10s, stop) != "false")
        co_return std::nullopt;
    // A server logs to its standard error, and the client gives that as its own.
    const SnapshotProcessSpec log {
        "/bin/sh", { "-c", R"(exec "$0" "$@" 2>&1)", dockerClient(), "logs", "--tail", "15", container }
    };
    try {
        co_return (co_await SnapshotProcessRunner::run(log, 10s, stop)).trimmed();
    } catch (const Error &) {
        co_return QString();
    }
}

QCoro::Task<bool> dockerImageIsPresent(QString image, std::stop_token stop)
{
    co_return !(co_await askDocker({ "image", "inspect", image }, 10s, stop)).isEmpty();
}

QCoro::Task<> pullDockerImage(QString image, std::stop_token stop)
{
    co_await runDocker(dockerClient(), { "pull", image }, 900s, stop);
}

QCoro::Task<> removeDockerContainer(QString docker, QString id) { co_await runDocker(docker, { "rm", "-f", id }, 30s); }

QCoro::Task<> removeDockerVolume(QString docker, QString name)
{
    co_await runDocker(docker, { "volume", "rm", "-f", name }, 30s);
}

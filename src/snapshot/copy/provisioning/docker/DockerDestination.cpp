#include "snapshot/copy/provisioning/docker/DockerDestination.h"

#include "connections/ConnectionSession.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/RandomBytes.h"
#include "platform/waiting/Stopping.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ServerProbes.h"
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"
#include "snapshot/copy/provisioning/docker/ContainerServer.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "snapshot/copy/provisioning/docker/DockerOwnership.h"

#include <QRandomGenerator>
#include <QRegularExpression>

using namespace std::chrono_literals;

namespace {

using Failure = LocalSnapshotProvisioningError;

QString generateSnapshotPassword()
{
    return randomBytes(32).toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}

bool isDockerPortConflict(const Error &error)
{
    static const QRegularExpression wording("port is already allocated|address already in use|bind for|failed to bind",
                                            QRegularExpression::CaseInsensitiveOption);
    return error.message().contains(wording);
}

/// The volume and the container of one new snapshot. The commands that create them are never stopped: the engine would
/// go on without its client, and finish them after the clean-up has found nothing.
struct NewResources {
    QString docker;
    SnapshotPostgreSQLRuntime runtime;
    std::stop_token stop;
    QUuid snapshotID = QUuid::createUuid();
    QString container = snapshotContainerName(snapshotID);
    QString volume = dataVolumeName(container);
    QString password = generateSnapshotPassword();

    QCoro::Task<> createVolume() const
    {
        co_await runDocker(docker, QStringList { "volume", "create" } << labelArguments(snapshotID) << volume, 30s);
        // Docker hands out an existing volume of that name without a word.
        if (co_await snapshotVolumeOwnership(volume, snapshotID, docker, stop) != DockerVolumeOwnership::owned)
            throw ResourceOwnershipUnverified("Docker volume " + volume);
    }

    SnapshotProcessSpec runCommand(int port) const
    {
        QStringList arguments { "run", "-d", "--name", container };
        arguments << labelArguments(snapshotID) << "-e" << "POSTGRES_PASSWORD";
        if (!runtime.isSupabase())
            arguments << "-e" << "POSTGRES_USER=" + runtime.bootstrapUser << "-e"
                      << "POSTGRES_DB=" + runtime.bootstrapDatabase;
        // On Linux Docker knows its own name for the host only when it is told.
        if (settings().value(dockerHostAlias) == dockerHostAlias.defaultValue)
            arguments << "--add-host" << dockerHostAlias.defaultValue + ":host-gateway";
        arguments << "-v"
                  << volume + (runtime.majorVersion >= 18 ? ":/var/lib/postgresql" : ":/var/lib/postgresql/data")
                  << "-p" << QString("127.0.0.1:%1:5432").arg(port) << runtime.dockerImage;
        return { docker, arguments, { { "POSTGRES_PASSWORD", password } } };
    }

    /// Gives its port. A port of Docker's choice would be another one at each start.
    QCoro::Task<int> startContainer() const
    {
        for (int triesLeft = 12;;) {
            const int port = QRandomGenerator::system()->bounded(49152, 65536);
            try {
                co_await SnapshotProcessRunner::run(runCommand(port), 600s);
                const QString published = co_await describePublishedPort(container, docker, stop);
                if (parsePublishedPort(published) != port)
                    throw Failure::dockerPortUnavailable(published);
                co_return port;
            } catch (const Error &error) {
                if (!isDockerPortConflict(error) || --triesLeft == 0)
                    throw;
            }
            co_await removeContainer();
            throwIfStopped(stop);
        }
    }

    QCoro::Task<> removeContainer() const
    {
        if (const auto own = co_await verifiedSnapshotContainer(snapshotID, docker))
            co_await removeDockerContainer(docker, own->id);
    }

    QCoro::Task<> removeAll() const
    {
        co_await removeContainer();
        if (co_await snapshotVolumeOwnership(volume, snapshotID, docker) == DockerVolumeOwnership::owned)
            co_await removeDockerVolume(docker, volume);
    }

    Connection connection(const QString &name, int port, const QUuid &sourceConnectionID) const
    {
        return { .name = name,
                 .host = "127.0.0.1",
                 .port = port,
                 .user = runtime.bootstrapUser,
                 .database = runtime.bootstrapDatabase,
                 .sslMode = SSLMode::disable,
                 .environment = ConnectionEnvironment::local,
                 .dockerContainer = container,
                 .managedSnapshot = ManagedSnapshotMetadata { .snapshotID = snapshotID,
                                                              .backend = ManagedSnapshotMetadata::Backend::docker,
                                                              .sourceConnectionID = sourceConnectionID,
                                                              .createdAt = currentTimestamp(),
                                                              .dockerContainer = container,
                                                              .dockerVolume = volume } };
    }
};

}

QCoro::Task<ProvisionedSnapshotDestination> provisionDockerDestination(QUuid sourceConnectionID,
                                                                       SnapshotPostgreSQLRuntime runtime,
                                                                       QSet<QString> requiredExtensions, QString name,
                                                                       std::stop_token stop)
{
    const QString docker = co_await requireDocker(stop);
    const NewResources resources { docker, runtime, stop };
    std::exception_ptr failure;
    QString reason;
    try {
        co_await resources.createVolume();
        const Connection connection
            = resources.connection(name, co_await resources.startContainer(), sourceConnectionID);
        const auto engine = co_await waitForPostgreSQL(resources.container, connection, resources.password, stop);
        const QStringList missing = co_await fetchMissingExtensions(engine, requiredExtensions, stop);
        co_await disconnectQuietly(engine);
        throwIfStopped(stop);
        if (!missing.isEmpty())
            throw Failure::unsupportedDockerExtensions(missing);
        co_return ProvisionedSnapshotDestination { connection, resources.password };
    } catch (const std::exception &error) {
        failure = std::current_exception();
        reason = errorMessage(error);
    }
    try {
        co_await resources.removeAll();
    } catch (const std::exception &error) {
        throw Failure::managedCleanupFailed(
            QString("Provisioning failed (%1) and Brindle could not clean up the generated Docker resources (%2).")
                .arg(reason, errorMessage(error)));
    }
    std::rethrow_exception(failure);
}

#include "snapshot/copy/provisioning/docker/DockerOwnership.h"

#include "platform/json/Json.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"

using namespace std::chrono_literals;

namespace {

using Labels = std::map<std::string, QString>;

/// Nothing when they cannot be read.
std::optional<Labels> decodeDockerLabels(const QString &json)
{
    try {
        return json.isEmpty() || json == "null" ? Labels() : parseJson(json.toUtf8()).get<Labels>();
    } catch (const std::exception &) {
        return std::nullopt;
    }
}

bool identifySnapshot(Labels labels, const QUuid &snapshotID)
{
    return labels[snapshotMarkerLabel] == "true" && labels[snapshotIDLabel].toUpper() == uuidText(snapshotID);
}

/// Nothing when Docker knows no such thing.
QCoro::Task<std::optional<QString>> inspect(QString docker, QStringList arguments, std::stop_token stop)
{
    try {
        co_return (co_await runDocker(docker, arguments, 10s, stop)).trimmed();
    } catch (const Error &error) {
        if (!isMissingDockerResourceError(error))
            throw;
    }
    co_return std::nullopt;
}

}

QCoro::Task<std::optional<VerifiedDockerContainer>> verifiedSnapshotContainer(QUuid snapshotID, QString docker,
                                                                              std::stop_token stop)
{
    const QStringList arguments { "ps",       "-aq",
                                  "--filter", QString("label=%1=true").arg(snapshotMarkerLabel),
                                  "--filter", QString("label=%1=%2").arg(snapshotIDLabel, uuidText(snapshotID)) };
    const QStringList ids = (co_await runDocker(docker, arguments, 10s, stop)).split('\n', Qt::SkipEmptyParts);
    if (ids.isEmpty())
        co_return std::nullopt;
    if (ids.size() > 1)
        throw ResourceOwnershipUnverified("Docker containers for snapshot " + uuidText(snapshotID));
    co_return co_await verifiedContainer(ids.first(), snapshotID, docker, stop);
}

QCoro::Task<std::optional<VerifiedDockerContainer>> verifiedContainer(QString container, QUuid snapshotID,
                                                                      QString docker, std::stop_token stop)
{
    const QString format = "{{.Id}}\t{{.State.Running}}\t{{json .Config.Labels}}";
    const auto answer
        = co_await inspect(docker, { "inspect", "--type", "container", "--format", format, container }, stop);
    if (!answer)
        co_return std::nullopt;
    if (!identifySnapshot(decodeDockerLabels(answer->section('\t', 2)).value_or(Labels()), snapshotID))
        throw ResourceOwnershipUnverified("Docker container " + container);
    co_return VerifiedDockerContainer { answer->section('\t', 0, 0), answer->section('\t', 1, 1).toLower() == "true" };
}

QCoro::Task<DockerVolumeOwnership> snapshotVolumeOwnership(QString volume, QUuid snapshotID, QString docker,
                                                           std::stop_token stop)
{
    const auto answer = co_await inspect(docker, { "volume", "inspect", "--format", "{{json .Labels}}", volume }, stop);
    if (!answer)
        co_return DockerVolumeOwnership::missing;
    const std::optional<Labels> labels = decodeDockerLabels(*answer);
    if (!labels)
        throw ResourceOwnershipUnverified("Docker volume " + volume);
    if (labels->empty())
        co_return DockerVolumeOwnership::unlabeled;
    co_return identifySnapshot(*labels, snapshotID) ? DockerVolumeOwnership::owned : DockerVolumeOwnership::mismatched;
}

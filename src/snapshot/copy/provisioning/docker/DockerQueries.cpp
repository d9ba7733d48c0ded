#include "snapshot/copy/provisioning/docker/DockerQueries.h"

#include "platform/json/Json.h"
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"

#include <QRegularExpression>

using namespace std::chrono_literals;

namespace {

struct Listed {
    QStringList fields;
    std::optional<QUuid> snapshotID;
};

/// The user's label is compared here, since some engines list what passes any one of several filters.
QCoro::Task<QList<Listed>> listOwn(QString docker, QStringList command, QStringList fields, QString noun,
                                   std::stop_token stop)
{
    const QString format
        = fields.join('\t') + QString("\t{{.Label \"%1\"}}\t{{.Label \"%2\"}}").arg(snapshotUserLabel, snapshotIDLabel);
    command << "--filter" << QString("label=%1=true").arg(snapshotMarkerLabel) << "--format" << format;
    const QString answer = co_await runDocker(docker, command, 20s, stop);

    QList<Listed> own;
    const qsizetype count = fields.size();
    for (const QString &line : answer.split('\n', Qt::SkipEmptyParts)) {
        const QStringList values = line.split('\t');
        if (values.size() < count + 2 || values.first().isEmpty())
            throw SnapshotProcessError::failed("docker", 0,
                                               "Brindle could not parse Docker's " + noun + " inventory output.");
        if (values[count] != QString::number(getuid()))
            continue;
        const QString label = line.section('\t', count + 1);
        const QUuid id = QUuid::fromString(label);
        own << Listed { values.first(count), uuidText(id) == label.toUpper() ? std::optional(id) : std::nullopt };
    }
    co_return own;
}

/// Of a text such as "1.5GB", in steps of 1000.
std::optional<qint64> parseDockerSize(const QString &text)
{
    static const QRegularExpression size(R"(^([\d.]+)(?:([kmgt]?)b)?$)");
    const QRegularExpressionMatch match = size.match(text.trimmed().toLower());
    const qsizetype steps = QStringList { "", "k", "m", "g", "t" }.indexOf(match.captured(2));
    bool isNumber = false;
    const double bytes = (match.captured(1) + 'e' + QString::number(3 * steps)).toDouble(&isNumber);
    return isNumber && bytes < 0x1p63 ? std::optional(qint64(bytes)) : std::nullopt;
}

}

QCoro::Task<QList<DockerContainerInfo>> listSnapshotContainers(QString docker, std::stop_token stop)
{
    const auto listing
        = co_await listOwn(docker, { "ps", "-a" }, { "{{.Names}}", "{{.Image}}", "{{.State}}" }, "container", stop);
    QList<DockerContainerInfo> containers;
    for (const auto &[fields, snapshotID] : listing)
        containers << DockerContainerInfo { fields[0], fields[1], fields[2], snapshotID };
    co_return containers;
}

QCoro::Task<QList<DockerVolumeInfo>> listSnapshotVolumes(QString docker, std::stop_token stop)
{
    const auto listing = co_await listOwn(docker, { "volume", "ls" }, { "{{.Name}}" }, "volume", stop);
    QList<DockerVolumeInfo> volumes;
    for (const auto &[fields, snapshotID] : listing)
        volumes << DockerVolumeInfo { fields[0], snapshotID };
    co_return volumes;
}

QCoro::Task<QHash<QString, qint64>> volumeDiskUsage(QString docker, std::stop_token stop)
{
    // Debian 12's client knows no format called "json".
    const QString report = co_await runDocker(docker, { "system", "df", "-v", "--format", "{{json .}}" }, 30s, stop);
    QHash<QString, qint64> sizes;
    try {
        const Json volumes = parseJson(report.toUtf8()).at("Volumes");
        for (const Json &volume : volumes) {
            const auto name = volume.at("Name").get<QString>();
            if (const auto bytes = parseDockerSize(volume.at("Size").get<QString>()); bytes && !sizes.contains(name))
                sizes.insert(name, *bytes);
        }
    } catch (const std::exception &) {
        sizes.clear();
    }
    co_return sizes;
}

QCoro::Task<QStringList> mountedVolumeNames(QString container, QString docker, std::stop_token stop)
{
    const QString format = R"({{range .Mounts}}{{if eq .Type "volume"}}{{.Name}}{{"\n"}}{{end}}{{end}})";
    const QString answer
        = co_await runDocker(docker, { "inspect", "--type", "container", "--format", format, container }, 10s, stop);
    co_return answer.split('\n', Qt::SkipEmptyParts);
}

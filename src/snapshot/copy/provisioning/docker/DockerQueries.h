#pragma once

#include <QCoroTask>
#include <QHash>
#include <QStringList>
#include <QUuid>
#include <optional>
#include <stop_token>

struct DockerContainerInfo {
    QString name;
    QString image;
    /// Docker's word, such as "running".
    QString state;
    std::optional<QUuid> snapshotID;

    bool operator==(const DockerContainerInfo &) const = default;
};

struct DockerVolumeInfo {
    QString name;
    std::optional<QUuid> snapshotID;

    bool operator==(const DockerVolumeInfo &) const = default;
};

// This user's labelled ones, in Docker's order. A line that cannot be read fails the whole listing.
QCoro::Task<QList<DockerContainerInfo>> listSnapshotContainers(QString docker, std::stop_token stop = {});
QCoro::Task<QList<DockerVolumeInfo>> listSnapshotVolumes(QString docker, std::stop_token stop = {});

/// Bytes by the volume's name. Empty when the report cannot be read.
QCoro::Task<QHash<QString, qint64>> volumeDiskUsage(QString docker, std::stop_token stop = {});

QCoro::Task<QStringList> mountedVolumeNames(QString container, QString docker, std::stop_token stop = {});

#pragma once

// Asked anew before anything is started, stopped or removed. What proves nothing throws ResourceOwnershipUnverified.

#include <QCoroTask>
#include <QUuid>
#include <optional>
#include <stop_token>

struct VerifiedDockerContainer {
    QString id;
    bool isRunning = false;
};

/// The one container that carries the snapshot's labels, if there is one.
QCoro::Task<std::optional<VerifiedDockerContainer>> verifiedSnapshotContainer(QUuid snapshotID, QString docker,
                                                                              std::stop_token stop = {});

/// Nothing when there is no container of that name or identifier.
QCoro::Task<std::optional<VerifiedDockerContainer>> verifiedContainer(QString container, QUuid snapshotID,
                                                                      QString docker, std::stop_token stop = {});

enum class DockerVolumeOwnership { missing, owned, unlabeled, mismatched };

/// Throws only for labels that cannot be read.
QCoro::Task<DockerVolumeOwnership> snapshotVolumeOwnership(QString volume, QUuid snapshotID, QString docker,
                                                           std::stop_token stop = {});

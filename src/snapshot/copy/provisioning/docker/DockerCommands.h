#pragma once

// Here and in the files beside it, `docker` is the client's path. A command that fails throws SnapshotProcessError.

#include <QCoroTask>
#include <QStringList>
#include <chrono>
#include <optional>
#include <stop_token>

/// The client's path. Throws `dockerUnavailable` when there is none.
QString dockerClient();

/// Whether there is a client and its engine answers. Never fails.
QCoro::Task<bool> isDockerAvailable(std::stop_token stop = {});

/// `dockerClient`, which here also throws when the engine does not answer.
QCoro::Task<QString> requireDocker(std::stop_token stop = {});

/// Gives the standard output.
QCoro::Task<QString> runDocker(QString docker, QStringList arguments, std::chrono::seconds limit,
                               std::stop_token stop = {});

/// Docker has said that there is no such container or volume. No other failure means that it is gone.
bool isMissingDockerResourceError(const std::exception &error);

/// Nothing while the container runs, and else the end of its log. Never fails.
QCoro::Task<std::optional<QString>> lastWordsOf(QString container, std::stop_token stop = {});

/// Never fails.
QCoro::Task<bool> dockerImageIsPresent(QString image, std::stop_token stop = {});
QCoro::Task<> pullDockerImage(QString image, std::stop_token stop = {});

// Only for what has just passed a check of DockerOwnership.h.
QCoro::Task<> removeDockerContainer(QString docker, QString id);
QCoro::Task<> removeDockerVolume(QString docker, QString name);

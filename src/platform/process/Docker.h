#pragma once

#include <QProcessEnvironment>
#include <optional>

/// The path of the `docker` client. The usual folders come before PATH, of which a desktop program has only a part.
std::optional<QString> locateDocker(const QProcessEnvironment &environment = QProcessEnvironment::systemEnvironment());

/// With a PATH on which `docker` and the helpers that it calls are found. Without `docker`, it is located first.
QProcessEnvironment environmentWithDockerPATH(QProcessEnvironment environment, std::optional<QString> docker = {});

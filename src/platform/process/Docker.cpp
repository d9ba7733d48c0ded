#include "platform/process/Docker.h"

#include "platform/process/Shell.h"

#include <QDir>

namespace {

/// Those in the home folder, then those of PATH.
QStringList usersFolders(const QProcessEnvironment &environment)
{
    return QStringList { QDir::homePath() + "/.docker/bin", QDir::homePath() + "/.orbstack/bin" }
    + environment.value("PATH").split(':', Qt::SkipEmptyParts);
}

}

std::optional<QString> locateDocker(const QProcessEnvironment &environment)
{
    for (const QString &folder : QStringList { "/usr/bin", "/usr/local/bin" } + usersFolders(environment)) {
        if (const QString path = QDir::cleanPath(QDir(folder).absoluteFilePath("docker")); isExecutableFile(path))
            return path;
    }
    return std::nullopt;
}

QProcessEnvironment environmentWithDockerPATH(QProcessEnvironment environment, std::optional<QString> docker)
{
    if (!docker)
        docker = locateDocker(environment);
    QStringList folders = usersFolders(environment);
    if (docker)
        folders.prepend(QFileInfo(*docker).absolutePath());
    folders.removeDuplicates();
    environment.insert("PATH", folders.join(':'));
    return environment;
}

#pragma once

#include <QCoroTask>
#include <QList>
#include <QUuid>
#include <optional>

/// One alias of the user's SSH configuration, with what its own block says.
struct SSHConfigEntry {
    QUuid id = QUuid::createUuid();
    QString host;
    std::optional<QString> hostname;
    std::optional<qint64> port;
    std::optional<QString> user;
    std::optional<QString> identityFile;
};

/// The settings that the system's SSH client would use for a host.
struct SSHResolvedConfig {
    QString hostname;
    qint64 port = 22;
    QString user;
    /// The first that exists, or else just the first: the client names some for every host.
    std::optional<QString> identityFile;
    std::optional<QString> proxyJump;
    std::optional<QString> proxyCommand;
};

/// The user's own SSH configuration, to fill in a connection from. Tunnels never read it. Nothing here throws.
namespace SSHConfigResolver {

/// The aliases that are no patterns, in their order. Include lines are not followed.
QList<SSHConfigEntry> parseConfigFile(const QString &path = "~/.ssh/config");

/// Asks `ssh -G`; nothing when it has no answer within five seconds.
QCoro::Task<std::optional<SSHResolvedConfig>> resolve(QString hostname);

/// Reads what `ssh -G` prints; nothing when that names no host.
std::optional<SSHResolvedConfig> parseResolvedConfig(const QByteArray &output);

}

#pragma once

#include <QList>
#include <QString>
#include <optional>

/// Enters `brindle-mcp` in the files of the AI clients of one home folder, and takes it out again. Nothing but the
/// member "brindle" of "mcpServers" is changed, of which installing keeps what the user has added. A file that is not
/// understood is left as it is; an empty one counts as new.
class MCPInstaller {
public:
    struct ClientInfo {
        QString name;
        QString configPath;
        /// The client counts as installed when this exists.
        QString folder;

        /// As it is typed on a command line: "claude-code".
        QString keyword() const { return name.toLower().replace(' ', '-'); }
    };

    enum class ClientStatus { configured, alreadyDone, notInstalled, removed, notConfigured, failed };

    struct ClientResult {
        QString name;
        ClientStatus status = ClientStatus::failed;
        /// Why it failed.
        QString message;

        QString statusText() const;
    };

    /// `programFolder` is where Brindle and its companions lie.
    MCPInstaller(QString home, const QString &programFolder);

    QList<ClientInfo> clients() const;
    /// By its keyword or its name, in any case.
    std::optional<ClientInfo> client(const QString &word) const;

    /// One result for each client; a single failure when there is no `brindle-mcp`.
    QList<ClientResult> install(const QList<ClientInfo> &clients) const;
    QList<ClientResult> installAll() const { return install(clients()); }
    QList<ClientResult> uninstall(const QList<ClientInfo> &clients) const;
    /// `configured` when the client starts this very `brindle-mcp`.
    QList<ClientResult> status(const QList<ClientInfo> &clients) const;

private:
    QString m_home;
    QString m_serverPath;
};

#pragma once

#include "terminal/TerminalSession.h"
#include "terminal/presets/PresetRunner.h"

#include <QSet>

/// Owns the terminal sessions; tabs and the drawer hold only their identifiers. Posts
/// `brindleTerminalSessionDidTerminate` at every end of a session's program.
class TerminalCoordinator final : public QObject {
public:
    explicit TerminalCoordinator(QObject *parent = nullptr,
                                 std::chrono::milliseconds credentialsLifetime = std::chrono::seconds(30));

    /// Starts the user's login shell in the home folder, with the variables of the login if there is one.
    QUuid createSession(const std::optional<TerminalLogin> &login = {});
    /// Null when there is none.
    TerminalSession *session(const QUuid &id) const;
    /// The one that the session was made for, as it was then.
    std::optional<Connection> connection(const QUuid &id) const;

    /// Types the client's command; into a plain shell only its name. Throws Error when the server is reached through a
    /// tunnel only, and there is none, and when the user has started a program before the command was ready.
    QCoro::Task<> runPreset(CliPreset preset, QUuid sessionID, std::optional<QString> password = {},
                            std::optional<quint16> tunnelPort = {});

    // These are over when the programs and the credentials files are gone. What outlasts `grace` is killed.
    QCoro::Task<> closeSession(QUuid id, std::chrono::milliseconds grace);
    QCoro::Task<> terminateAll(std::chrono::milliseconds grace);

    /// Those that are moving from a tab into the drawer: `closeSession` only takes them off this list.
    QSet<QUuid> detachedSessions;

private:
    struct Entry {
        std::unique_ptr<TerminalSession> session;
        std::optional<Connection> connection;
        QProcessEnvironment environment;
    };

    QCoro::Task<> end(Entry entry, std::chrono::milliseconds grace);

    std::map<QUuid, Entry> m_sessions;
    /// Of sessions that are closed, and not yet gone.
    QList<QFuture<void>> m_endings;
    PresetRunner m_presets;
};

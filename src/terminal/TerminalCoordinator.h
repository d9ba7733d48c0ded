#pragma once

#include "terminal/TerminalSession.h"
#include "terminal/presets/ClientScript.h"

#include <QSet>

/// Owns the terminal sessions; tabs and the drawer hold only their identifiers. Posts
/// `brindleTerminalSessionDidTerminate` at every end of a session's program.
class TerminalCoordinator final : public QObject {
public:
    /// Whatever it throws is shown in the terminal, where Return tries again.
    using LogIn = std::function<QCoro::Task<TerminalLogin>()>;

    using QObject::QObject;

    /// Starts the user's login shell in the home folder, with the variables of the login if there is one.
    QUuid createSession(const std::optional<TerminalLogin> &login = {});
    /// Starts the client in place of a shell, so that all keys are for it. Without a folder it starts in the home folder;
    /// without a connection it finds its server itself.
    QUuid createClient(CliPreset client, const std::optional<Connection> &connection, const LogIn &logIn,
                       const QString &folder = {});
    /// Null when there is none.
    TerminalSession *session(const QUuid &id) const;
    /// The one that the session was made for, as it was then.
    std::optional<Connection> connection(const QUuid &id) const;

    // These are over when the programs are gone. What outlasts `grace` is killed.
    QCoro::Task<> closeSession(QUuid id, std::chrono::milliseconds grace);
    QCoro::Task<> terminateAll(std::chrono::milliseconds grace);

    /// Those that are moving from a tab into the drawer: `closeSession` only takes them off this list.
    QSet<QUuid> detachedSessions;

private:
    struct Entry {
        std::unique_ptr<TerminalSession> session;
        std::optional<Connection> connection;
        /// What its programs read.
        std::vector<ClientFile> files;
    };

    TerminalSession &addSession(const std::optional<Connection> &connection, const QProcessEnvironment &login);
    QCoro::Task<QStringList> prepareClient(QUuid id, CliPreset client, LogIn logIn);
    QCoro::Task<> end(Entry entry, std::chrono::milliseconds grace);

    std::map<QUuid, Entry> m_sessions;
    /// Of sessions that are closed, and not yet gone.
    QList<QFuture<void>> m_endings;
};

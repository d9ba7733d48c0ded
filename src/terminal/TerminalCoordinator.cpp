#include "terminal/TerminalCoordinator.h"

#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "platform/process/Shell.h"

#include <QDir>
#include <QPromise>

namespace {

/// Little of the program's own: what belongs to the user's login, such as the keys of the SSH agent and the display. The
/// login shell sets the rest, and an inherited PGHOSTADDR or PGSERVICE would lead the client to another server.
QProcessEnvironment shellEnvironment(bool hasContainer)
{
    QStringList inherited { "USER",       "LOGNAME",         "LANG",
                            "DISPLAY",    "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR",
                            "XAUTHORITY", "SSH_AUTH_SOCK",   "DBUS_SESSION_BUS_ADDRESS" };
    if (hasContainer)
        inherited << "DOCKER_HOST" << "DOCKER_CONTEXT";
    QProcessEnvironment variables;
    const QProcessEnvironment own = QProcessEnvironment::systemEnvironment();
    for (const QString &name : own.keys()) {
        if (inherited.contains(name) || name.startsWith("LC_"))
            variables.insert(name, own.value(name));
    }
    variables.insert("HOME", QDir::homePath());
    variables.insert("SHELL", userShell());
    variables.insert("TERM", "xterm-256color");
    return variables;
}

}

TerminalSession &TerminalCoordinator::addSession(const std::optional<Connection> &connection,
                                                 const QProcessEnvironment &login)
{
    QProcessEnvironment environment = login;
    environment.insert(shellEnvironment(connection && hasContainer(*connection)));
    auto made = std::make_unique<TerminalSession>(environment, connection ? connection->name : "Terminal");
    TerminalSession &session = *made;
    connect(&session, &TerminalSession::terminated, this, [id = session.id()](std::optional<int> exitCode) {
        notifications().post(brindleTerminalSessionDidTerminate, { id, exitCode });
    });
    m_sessions[session.id()] = { std::move(made), connection, {} };
    return session;
}

QUuid TerminalCoordinator::createSession(const std::optional<TerminalLogin> &login)
{
    std::vector<ClientFile> files;
    TerminalSession &session = addSession(login ? std::optional(login->connection) : std::nullopt,
                                          login ? login->environment(files) : QProcessEnvironment());
    m_sessions.at(session.id()).files = std::move(files);
    session.start(userShell(), { "-l" }, QDir::homePath());
    return session.id();
}

QUuid TerminalCoordinator::createClient(CliPreset client, const std::optional<Connection> &connection,
                                        const LogIn &logIn, const QString &folder)
{
    TerminalSession &session = addSession(connection, {});
    const auto prepare = [=, this, id = session.id()] { return prepareClient(id, client, logIn); };
    session.start("/bin/sh", {}, folder.isEmpty() ? QDir::homePath() : folder, prepare);
    return session.id();
}

QCoro::Task<QStringList> TerminalCoordinator::prepareClient(QUuid id, CliPreset client, LogIn logIn)
{
    std::optional<TerminalLogin> login;
    if (logIn)
        login = co_await awaitFor(session(id), logIn());
    std::vector<ClientFile> &files = m_sessions.at(id).files;
    co_return { files.emplace_back(clientScript(client, login, files)).path() };
}

TerminalSession *TerminalCoordinator::session(const QUuid &id) const
{
    return m_sessions.contains(id) ? m_sessions.at(id).session.get() : nullptr;
}

std::optional<Connection> TerminalCoordinator::connection(const QUuid &id) const
{
    return m_sessions.contains(id) ? m_sessions.at(id).connection : std::nullopt;
}

QCoro::Task<> TerminalCoordinator::closeSession(QUuid id, std::chrono::milliseconds grace)
{
    if (detachedSessions.remove(id) || !m_sessions.contains(id))
        co_return;
    co_await end(std::move(m_sessions.extract(id).mapped()), grace);
}

QCoro::Task<> TerminalCoordinator::terminateAll(std::chrono::milliseconds grace)
{
    detachedSessions.clear();
    for (auto &[id, entry] : std::exchange(m_sessions, {}))
        launch(end(std::move(entry), grace));
    for (const QFuture<void> &ending : QList(m_endings))
        co_await asTask(ending);
}

QCoro::Task<> TerminalCoordinator::end(Entry entry, std::chrono::milliseconds grace)
{
    QPromise<void> promise;
    promise.start();
    m_endings.removeIf([](const QFuture<void> &ending) { return ending.isFinished(); });
    m_endings << promise.future();

    co_await entry.session->terminate(grace);
    promise.finish();
}

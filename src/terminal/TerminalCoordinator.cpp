#include "terminal/TerminalCoordinator.h"

#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "platform/Error.h"
#include "platform/process/Shell.h"

#include <QDir>
#include <QPromise>

namespace {

/// Little of the program's own: what belongs to the user's login, such as the keys of the SSH agent and the display. The
/// login shell sets the rest, and an inherited PGHOSTADDR or PGSERVICE would lead the client to another server.
QProcessEnvironment shellEnvironment(const std::optional<TerminalLogin> &login)
{
    QStringList inherited { "USER",       "LOGNAME",         "LANG",
                            "DISPLAY",    "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR",
                            "XAUTHORITY", "SSH_AUTH_SOCK",   "DBUS_SESSION_BUS_ADDRESS" };
    QProcessEnvironment variables = login ? login->environment() : QProcessEnvironment();
    if (login && hasContainer(login->connection)) {
        inherited << "DOCKER_HOST" << "DOCKER_CONTEXT";
        variables.insert(terminalMarkVariable, QUuid::createUuid().toString(QUuid::Id128));
    }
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

TerminalCoordinator::TerminalCoordinator(QObject *parent, std::chrono::milliseconds credentialsLifetime)
    : QObject(parent),
      m_presets(credentialsLifetime)
{
}

QUuid TerminalCoordinator::createSession(const std::optional<TerminalLogin> &login)
{
    const QProcessEnvironment environment = shellEnvironment(login);
    auto made = std::make_unique<TerminalSession>(environment, login ? login->connection.name : "Terminal");
    const QUuid id = made->id();
    connect(made.get(), &TerminalSession::terminated, this, [id](std::optional<int> exitCode) {
        notifications().post(brindleTerminalSessionDidTerminate, { id, exitCode });
    });
    m_sessions[id] = { std::move(made), login ? std::optional(login->connection) : std::nullopt, environment };
    session(id)->start(userShell(), { "-l" }, QDir::homePath());
    return id;
}

TerminalSession *TerminalCoordinator::session(const QUuid &id) const
{
    return m_sessions.contains(id) ? m_sessions.at(id).session.get() : nullptr;
}

std::optional<Connection> TerminalCoordinator::connection(const QUuid &id) const
{
    return m_sessions.contains(id) ? m_sessions.at(id).connection : std::nullopt;
}

QCoro::Task<> TerminalCoordinator::runPreset(CliPreset preset, QUuid sessionID, std::optional<QString> password,
                                             std::optional<quint16> tunnelPort)
{
    TerminalSession *shell = session(sessionID);
    const auto programBefore = shell ? shell->programInForeground() : std::nullopt;
    QString command = rawValue(preset);
    if (const auto target = connection(sessionID)) {
        const TerminalLogin login { *target, password, tunnelPort };
        if (login.lacksTunnel() && !hasContainer(*target))
            throw Error(QString("The SSH tunnel of %1 is not open. Connect to it, then try again.").arg(target->name));
        command = co_await awaitFor(this,
                                    m_presets.prepare(preset, login, m_sessions.at(sessionID).environment, sessionID));
    }
    shell = session(sessionID);
    if (!shell)
        co_return;
    co_await awaitFor(shell, shell->settle());
    // Docker may take its time, and an editor would take the command for keys that change the text.
    if (const auto program = shell->programInForeground(); program && program != programBefore)
        throw Error(QString("“%1” was started in this terminal meanwhile. End it, then try again.").arg(*program));
    co_await awaitFor(shell, shell->replaceLine(command));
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

    QCoro::Task<> cleanUp = m_presets.cleanUp(entry.session->id());
    co_await entry.session->terminate(grace);
    co_await std::move(cleanUp);
    promise.finish();
}

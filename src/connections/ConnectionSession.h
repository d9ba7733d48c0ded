#pragma once

#include "connections/ConnectionSecrets.h"
#include "connections/ssh/SSHTunnelManager.h"
#include "model/engine/DatabaseEngine.h"

#include <QPointer>

/// How a session is opened, and for whom.
struct ConnectOptions {
    ConnectionSecrets secrets {};
    std::stop_token stop {};
    Asker asker {};
    /// For a connection that is still being described: gives it as it was saved. Called once the session is open.
    std::function<QCoro::Task<Connection>()> save {};
    /// The user has chosen it among all, and goes on where they were on it; who chooses the open one again wants to be where
    /// it leads. Without a choice it is the other way round: a reconnect goes on, and `brin` opens it anew.
    bool isChosen = false;
};

/// A connected engine and the tunnel that it goes through, if any. Its owner ends it with `close`; one that is merely
/// dropped still takes its tunnel with it.
class ConnectionSession {
public:
    /// Throws what the tunnel or the engine throws, or a cancellation on a stop, and then leaves nothing open.
    static QCoro::Task<ConnectionSession> open(SSHTunnelManager *tunnels, Connection connection,
                                               ConnectOptions options);

    ConnectionSession(ConnectionSession &&other) noexcept { *this = std::move(other); }
    ConnectionSession &operator=(ConnectionSession &&other) noexcept;
    ~ConnectionSession();

    const std::shared_ptr<DatabaseEngine> &engine() const { return m_engine; }
    /// Under which the tunnel manager holds its tunnel.
    const QUuid &tunnelID() const { return m_tunnelID; }

    /// Never fails. The session has no engine afterwards.
    QCoro::Task<> close();
    /// The same for a server that may not answer any more: nothing waits for it.
    void abandon();

private:
    explicit ConnectionSession(SSHTunnelManager *tunnels) : m_tunnels(tunnels), m_tunnelID(QUuid::createUuid()) { }

    QPointer<SSHTunnelManager> m_tunnels;
    QUuid m_tunnelID;
    std::shared_ptr<DatabaseEngine> m_engine;
};

/// The record of an open session once its connection is saved anew: only the name and its like follow at once. Address,
/// tunnel and access stay those of the session, which is outdated when the two records then differ.
Connection afterEdit(Connection open, const Connection &saved);

/// For an engine that is given up anyway: a failure is only logged.
QCoro::Task<> disconnectQuietly(std::shared_ptr<DatabaseEngine> engine);

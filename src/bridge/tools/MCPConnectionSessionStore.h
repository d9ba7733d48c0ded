#pragma once

#include "connections/ConnectionManager.h"

#include <map>

/// The agents' own sessions, apart from the window's: at most one for each saved connection, shared by all clients.
class MCPConnectionSessionStore final : public QObject {
public:
    using Engine = std::shared_ptr<DatabaseEngine>;

    explicit MCPConnectionSessionStore(ConnectionManager &connectionManager)
        : m_connectionManager(connectionManager) { }
    ~MCPConnectionSessionStore() override;

    bool isOpen(const QUuid &id) const { return m_sessions.contains(id); }
    /// Whether the user could wait for what is done there: it works on the same database as the window's session, however
    /// each has got there.
    bool isBesideWindows(const QUuid &id) const;
    /// Those that are open or being opened.
    QSet<QUuid> connections() const;
    /// Whether the session, or the one being opened, is another than a connect would now lead to: the address, the right to
    /// write or the wish for an owner check may have changed.
    bool isOutdated(const Connection &saved) const;

    /// Opens the session unless there is one whose server is still there; calls that overlap share one opening. Null when it was closed meanwhile.
    /// A stop leaves it to open for the next call, but questions go with the last one that waits.
    QCoro::Task<Engine> engine(Connection connection, std::stop_token stop);

    /// Leaves a session behind whose server answers no more, so that the next call gets a new one.
    void abandon(const QUuid &id);

    // Both also give up what is still being opened.
    QCoro::Task<> close(QUuid id);
    QCoro::Task<> closeAll();

private:
    struct Session {
        Connection openedWith;
        ConnectionSession session;
        SessionMark mark;
    };

    struct Opening {
        Connection connection;
        QFuture<void> end;
        std::stop_source stop;
        /// Takes questions back.
        std::stop_source gone;
        /// Held by the calls that wait.
        std::weak_ptr<const void> callers;
        /// While it is open.
        std::shared_ptr<std::weak_ptr<const void>> question = std::make_shared<std::weak_ptr<const void>>();
    };

    Engine openEngine(const QUuid &id) const;
    QCoro::Task<> abandonIfLost(QUuid id, std::stop_token stop);
    QCoro::Task<> open(Connection connection, QPromise<void> end, std::stop_token stop, Asker agent);

    ConnectionManager &m_connectionManager;
    std::map<QUuid, Session> m_sessions;
    std::map<QUuid, Opening> m_openings;
};

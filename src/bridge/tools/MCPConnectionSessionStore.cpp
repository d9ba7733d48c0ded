#include "bridge/tools/MCPConnectionSessionStore.h"

#include "bridge/tools/ToolCall.h"
#include "model/connection/ConnectionDestination.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/Stopping.h"

MCPConnectionSessionStore::~MCPConnectionSessionStore()
{
    for (auto &[id, opening] : m_openings) {
        opening.stop.request_stop();
        opening.gone.request_stop();
    }
}

QSet<QUuid> MCPConnectionSessionStore::connections() const
{
    QSet<QUuid> ids;
    for (const auto &[id, session] : m_sessions)
        ids << id;
    for (const auto &[id, opening] : m_openings)
        ids << id;
    return ids;
}

MCPConnectionSessionStore::Engine MCPConnectionSessionStore::openEngine(const QUuid &id) const
{
    return isOpen(id) ? m_sessions.at(id).session.engine() : nullptr;
}

bool MCPConnectionSessionStore::isBesideWindows(const QUuid &id) const
{
    const auto engine = openEngine(id), windows = m_connectionManager.activeEngine();
    return engine && windows && engine->databaseType() == windows->databaseType()
        && m_sessions.at(id).mark.mayMeet(m_connectionManager.sessionMark());
}

bool MCPConnectionSessionStore::isOutdated(const Connection &saved) const
{
    const auto open = m_sessions.find(saved.id);
    const auto opening = m_openings.find(saved.id);
    if (open == m_sessions.end() && opening == m_openings.end())
        return false;
    const Connection &used = open == m_sessions.end() ? opening->second.connection : open->second.openedWith;
    const bool wantsOwner = saved.requiresTouchID && !used.requiresTouchID;
    return wantsOwner || afterEdit(used, saved) != saved;
}

QCoro::Task<MCPConnectionSessionStore::Engine> MCPConnectionSessionStore::engine(Connection connection,
                                                                                 std::stop_token stop)
{
    const auto abandoned = [&] {
        const auto opening = m_openings.find(connection.id);
        return opening != m_openings.end() && opening->second.callers.expired();
    };
    while (abandoned()) // by callers whose questions went unanswered
        co_await awaitFor(this, waitAtMost(m_openings.at(connection.id).end, std::nullopt, stop));
    co_await awaitFor(this, abandonIfLost(connection.id, stop));
    if (isOpen(connection.id))
        co_return openEngine(connection.id);

    QPromise<void> promise;
    const auto [entry, isFirst] = m_openings.try_emplace(connection.id, Opening { connection, promise.future() });
    const QFuture<void> end = entry->second.end;
    const auto question = entry->second.question;
    std::shared_ptr<const void> caller = entry->second.callers.lock();
    if (isFirst) {
        const std::stop_source gone = entry->second.gone;
        caller = std::shared_ptr<const void>(this, [gone](const void *) mutable { gone.request_stop(); });
        entry->second.callers = caller;
        const Asker agent { "An AI agent wants to connect to “" + connection.name + "”.", gone.get_token(), question };
        launch(open(connection, std::move(promise), entry->second.stop.get_token(), agent));
    }
    const std::stop_callback onStop(stop, [&caller] { caller.reset(); });
    try {
        co_await awaitFor(this, waitAtMost(end, std::nullopt, stop));
    } catch (const UserCancelled &) {
        if (!question->expired()) // others still wait for the answer
            throw ConnectRefused(connection, { .gone = stop });
    }
    co_await awaitFor(this, end);
    co_return openEngine(connection.id);
}

/// An agent may work with several connections at a time.
static std::exception_ptr naming(const Connection &connection, const std::exception &error)
{
    const auto *failure = dynamic_cast<const DatabaseError *>(&error);
    if (!failure || failure->kind() != DatabaseError::Kind::connectionFailed)
        return std::current_exception();
    const QString name = QString("“%1” at %2: ").arg(connection.name, addressOf(connection));
    return std::make_exception_ptr(DatabaseError::connectionFailed(name + failure->detail(), failure->sqlState()));
}

QCoro::Task<> MCPConnectionSessionStore::open(Connection connection, QPromise<void> end, std::stop_token stop,
                                              Asker agent)
{
    end.start();
    try {
        ConnectionSession session
            = co_await awaitFor(this, m_connectionManager.openSaved(connection, { {}, stop, agent }));
        const SessionMark mark = co_await awaitFor(this, SessionMark::of(session.engine(), stop));
        if (stop.stop_requested())
            session.abandon();
        else
            m_sessions.emplace(connection.id, Session { connection, std::move(session), mark });
    } catch (const std::exception &error) {
        if (!stop.stop_requested())
            end.setException(naming(connection, error));
    }
    // After a stop, the entry of this connection is a later opening's.
    if (!stop.stop_requested())
        m_openings.erase(connection.id);
    end.finish();
}

QCoro::Task<> MCPConnectionSessionStore::abandonIfLost(QUuid id, std::stop_token stop)
{
    const auto engine = std::dynamic_pointer_cast<SQLDatabaseEngine>(openEngine(id));
    if (!engine)
        co_return;
    bool isLost = engine->isServerSilent();
    try {
        if (!isLost)
            co_await awaitFor(this, untilStopped(forAgent([&] { return engine->checkConnection(); }), stop));
    } catch (const DatabaseError &error) {
        isLost = error.kind() == DatabaseError::Kind::connectionFailed;
    }
    if (isLost && openEngine(id) == engine)
        abandon(id);
}

void MCPConnectionSessionStore::abandon(const QUuid &id)
{
    if (auto session = m_sessions.extract(id))
        session.mapped().session.abandon();
}

QCoro::Task<> MCPConnectionSessionStore::close(QUuid id)
{
    if (auto opening = m_openings.extract(id)) {
        opening.mapped().stop.request_stop();
        opening.mapped().gone.request_stop();
    }
    if (auto session = m_sessions.extract(id))
        co_await session.mapped().session.close();
}

QCoro::Task<> MCPConnectionSessionStore::closeAll()
{
    // Side by side, so that a server that hangs keeps no other session open.
    std::vector<QCoro::Task<>> closings;
    while (!m_openings.empty() || !m_sessions.empty())
        closings.push_back(close(m_openings.empty() ? m_sessions.begin()->first : m_openings.begin()->first));
    for (QCoro::Task<> &closing : closings)
        co_await closing;
}

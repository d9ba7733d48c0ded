#include "bridge/tools/MCPRequestHandler.h"

std::shared_ptr<SQLDatabaseEngine> MCPRequestHandler::sessionBeside(const std::optional<QUuid> &connection) const
{
    const bool isBeside = connection && m_sessions.isBesideWindows(*connection);
    return isBeside ? m_connectionManager.activeEngineAs<SQLDatabaseEngine>() : nullptr;
}

void MCPRequestHandler::lookForWaitingUser()
{
    std::erase_if(m_calls, [](const auto &call) { return call.expired(); });
    if (m_calls.empty())
        m_look.stop();
    for (const auto &each : m_calls) {
        if (const auto call = each.lock(); call && call->engine)
            launch(giveWay(call));
    }
}

QCoro::Task<> MCPRequestHandler::giveWay(std::shared_ptr<CallEnd> call) const
{
    // The window may have turned to another server since the call has begun.
    const auto user = call->connection ? sessionBeside(call->connection) : call->engine;
    const auto isUserBusy = [&user] { return !user->work().usersRequests().isEmpty(); };
    // To open the session in which the server is asked can take long. So the first question comes in advance.
    if (!user || (std::exchange(call->hasAsked, true) && !isUserBusy()))
        co_return;
    const auto engine = std::exchange(call->engine, nullptr); // one question at a time, and none after a failure
    const bool isWaiting = co_await awaitFor(this, user->waitsForAgent(*engine, call->isWriting));
    call->engine = engine;
    if (isWaiting && isUserBusy())
        call->request({ MCPError::toolFailed, DatabaseError::gaveWay().message() });
}

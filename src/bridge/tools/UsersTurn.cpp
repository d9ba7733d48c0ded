#include "bridge/tools/AgentSQL.h"
#include "bridge/tools/MCPRequestHandler.h"
#include "platform/waiting/SerialQueue.h"

#include <QCoroTimer>

std::shared_ptr<SQLDatabaseEngine> MCPRequestHandler::sessionBeside(const std::optional<QUuid> &connection) const
{
    const bool isBeside = connection && m_sessions.isBesideWindows(*connection);
    return isBeside ? m_connectionManager.activeEngineAs<SQLDatabaseEngine>() : nullptr;
}

/// A plain query waits for nobody who reads. What has no text is an edit of rows.
static bool mayWaitForReaders(const QString &text, DatabaseType dialect)
{
    return text.isEmpty() || readAgentText(text, dialect).mayWrite;
}

QCoro::Task<> MCPRequestHandler::giveWay(std::weak_ptr<CallEnd> call) const
{
    // Servers look for deadlocks after a second, and may end the user's transaction over one.
    constexpr std::chrono::milliseconds longestWait(400);
    const auto isApart = [&call] { return !call.expired() && !call.lock()->isInUsersTurn; };
    while (isApart()) {
        const auto engine = sessionBeside(call.lock()->connection);
        const auto pieces = engine ? engine->work().usersPieces() : SessionWork::Pieces();
        co_await awaitFor(this, QCoro::sleepFor(longestWait));
        for (const auto &piece : pieces) {
            if (piece.expired())
                continue;
            const auto isWaiting = [text = piece.lock()->text(), dialect = engine->databaseType()] {
                return mayWaitForReaders(text, dialect);
            };
            if (!co_await awaitFor(this, runInBackground(isWaiting)))
                continue;
            if (isApart())
                call.lock()->request({ MCPError::toolFailed, DatabaseError::gaveWay().message() });
            co_return;
        }
    }
}

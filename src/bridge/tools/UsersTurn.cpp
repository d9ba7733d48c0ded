#include "bridge/tools/AgentSQL.h"
#include "bridge/tools/MCPRequestHandler.h"
#include "model/connection/ConnectionDestination.h"
#include "net/ThisMachine.h"
#include "platform/waiting/SerialQueue.h"

#include <QCoroTimer>

/// This machine has several names.
static Connection withPlainHost(Connection connection)
{
    if (isOnThisMachine(connection.host.toLower()))
        connection.host = "localhost";
    return connection;
}

std::shared_ptr<SQLDatabaseEngine> MCPRequestHandler::sessionBeside(const std::optional<QUuid> &connection) const
{
    const auto &window = m_connectionManager.activeConnection();
    const auto named = connection ? m_connectionManager.connection(*connection) : std::nullopt;
    const bool isBeside = window && named && mayWaitForEachOther(withPlainHost(*window), withPlainHost(*named));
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
    while (!call.expired()) {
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
            if (const auto ended = call.lock())
                ended->request({ MCPError::toolFailed, DatabaseError::gaveWay().message() });
            co_return;
        }
    }
}

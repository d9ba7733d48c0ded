#pragma once

#include "bridge/tools/AgentWrites.h"
#include "bridge/tools/MCPConnectionSessionStore.h"
#include "bridge/tools/ToolCall.h"
#include "model/engine/SessionWork.h"

#include "platform/waiting/Await.h"

#include <QTimer>

class DriftChecker;
class MongoEngine;

/// Runs the agents' tools. A tool gives the text for the agent, or throws.
class MCPRequestHandler final : public QObject {
public:
    MCPRequestHandler(ConnectionManager &connectionManager, MCPConnectionSessionStore &sessions, DriftChecker &drift);

    /// Never fails: the response says what went wrong. An early end cancels the tool's statement on the server.
    QCoro::Task<MCPToolResponse> handle(MCPToolRequest request, pid_t agent, std::shared_ptr<CallEnd> end);

    /// All, or those of which `concerns` is true.
    void endCalls(const MCPError &why, const std::function<bool(const CallEnd &)> &concerns = {});

private:
    /// Or deleted ones: the user has taken back what agents were allowed there.
    void endCallsOnChangedConnections();
    QCoro::Task<QString> runTool(const ToolCall &call);
    static void requireSwitchedOn();
    void showWindow(AgentWrites &writes) const;

    Connection savedConnection(const QUuid &id) const;
    /// The window's engine, or that of the agents' session on the connection that the call names. Never null.
    QCoro::Task<std::shared_ptr<DatabaseEngine>> resolveEngine(ToolCall call);

    // ConnectionTools.cpp
    QCoro::Task<QString> listConnections(ToolCall call);
    QCoro::Task<QString> getActiveConnection(ToolCall call);
    QCoro::Task<QString> connectConnection(ToolCall call);
    QCoro::Task<QString> disconnectConnection(ToolCall call);
    QString describe(const QList<Connection> &connections) const;

    // SQLTools.cpp
    QCoro::Task<QString> executeQuery(ToolCall call);
    QCoro::Task<QString> explainQuery(ToolCall call);
    /// Reads where that will do.
    template <typename Answer>
    QCoro::Task<Answer> readOrWrite(ToolCall call, std::shared_ptr<SQLDatabaseEngine> engine, AgentText text,
                                    std::function<QFuture<Answer>(AgentAccess, std::stop_token)> run);
    /// Comes before whatever may write. Throws ToolError.
    void checkWrite(const ToolCall &call, const AgentText &text = {});
    /// `engine` is the one in whose turn it runs.
    template <typename Answer>
    QCoro::Task<Answer> runWrite(ToolCall call, std::shared_ptr<DatabaseEngine> engine,
                                 std::function<QFuture<Answer>(std::stop_token)> write)
    {
        if (engine->work().isClosedToAgents())
            throw ToolError::failed("Not run: the user is closing this connection, or turning to another.");
        call.end->isWriting = true;
        // On the window's connection it counts as the user's own statements do: leaving asks first.
        const auto running = engine->work().begin({}, call.stop, RequestOwner::agent);
        co_return co_await awaitFor(this, forAgent([&] { return write(running->stop()); }));
    }

    // UsersTurn.cpp
    /// The window's session, where the user could wait for what an agent does on that connection in a session apart.
    std::shared_ptr<SQLDatabaseEngine> sessionBeside(const std::optional<QUuid> &connection) const;
    void lookForWaitingUser();
    /// Ends the call if the user waits for what it does.
    QCoro::Task<> giveWay(std::shared_ptr<CallEnd> call) const;

    // SchemaTools.cpp
    QCoro::Task<QString> getSchema(ToolCall call);
    QCoro::Task<QString> searchSchema(ToolCall call);
    QCoro::Task<QString> checkDrift(ToolCall call);

    // MongoTools.cpp
    QCoro::Task<QString> mongoListDatabases(ToolCall call);
    QCoro::Task<QString> mongoListCollections(ToolCall call);
    QCoro::Task<QString> mongoFind(ToolCall call);
    QCoro::Task<QString> mongoAggregate(ToolCall call);
    /// The window's, which is the only one that these tools work on. Throws ToolError when the call names another.
    std::shared_ptr<MongoEngine> mongoEngine(const ToolCall &call) const;

    ConnectionManager &m_connectionManager;
    MCPConnectionSessionStore &m_sessions;
    DriftChecker &m_drift;
    std::vector<std::weak_ptr<CallEnd>> m_calls;
    /// While there are any.
    QTimer m_look;
    /// By the agent's process.
    std::map<pid_t, AgentWrites> m_writes;
    /// For AgentWrites, which compares them.
    std::map<std::weak_ptr<SQLDatabaseEngine>, int, std::owner_less<>> m_sessionStates;
};

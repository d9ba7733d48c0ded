#pragma once

#include "bridge/tools/AgentWrites.h"
#include "bridge/tools/MCPConnectionSessionStore.h"
#include "bridge/tools/ToolCall.h"

class DriftChecker;
class MongoEngine;

/// Runs the agents' tools. A tool gives the text for the agent, or throws.
class MCPRequestHandler final : public QObject {
public:
    MCPRequestHandler(ConnectionManager &connectionManager, MCPConnectionSessionStore &sessions, DriftChecker &drift)
        : m_connectionManager(connectionManager),
          m_sessions(sessions),
          m_drift(drift)
    {
    }

    /// Never fails: the response says what went wrong. A stop cancels the tool's statement on the server.
    QCoro::Task<MCPToolResponse> handle(MCPToolRequest request, pid_t agent, std::stop_token stop);

private:
    QCoro::Task<QString> runTool(const ToolCall &call);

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
    QCoro::Task<QueryResult> run(ToolCall call, std::shared_ptr<SQLDatabaseEngine> engine, AgentText text, QString sql);
    /// Whether even a function that a query calls must not write.
    bool mustOnlyRead(const ToolCall &call, const DatabaseEngine &engine);
    /// Comes before whatever may write. Throws ToolError.
    void checkWrite(const ToolCall &call, const AgentText &text = {});

    // SchemaTools.cpp
    QCoro::Task<QString> getSchema(ToolCall call);
    QCoro::Task<QString> searchSchema(ToolCall call);
    QCoro::Task<QString> checkDrift(ToolCall call);

    // MongoTools.cpp
    QCoro::Task<QString> mongoListDatabases(ToolCall call);
    QCoro::Task<QString> mongoListCollections(ToolCall call);
    QCoro::Task<QString> mongoFind(ToolCall call);
    QCoro::Task<QString> mongoAggregate(ToolCall call);
    std::shared_ptr<MongoEngine> mongoEngine() const;
    /// These tools take no connection_id. Reading passes over one; a write would change what the agent does not mean.
    void requireWindowsConnection(const ToolCall &call) const;

    ConnectionManager &m_connectionManager;
    MCPConnectionSessionStore &m_sessions;
    DriftChecker &m_drift;
    /// By the agent's process.
    std::map<pid_t, AgentWrites> m_writes;
};

#include "bridge/tools/MCPRequestHandler.h"
#include "bridge/tools/MCPTextFormatter.h"
#include "platform/waiting/Await.h"

static QUuid soleConnectionID(const ToolCall &call)
{
    const auto id = call.connectionSelection();
    if (!id)
        throw ToolError::invalidConnectionID();
    return *id;
}

QString MCPRequestHandler::describe(const QList<Connection> &connections) const
{
    const auto &active = m_connectionManager.activeConnection();
    QList<MCPConnectionDescriptor> descriptors;
    for (const Connection &connection : connections) {
        descriptors.append({
            .id = connection.id,
            .name = connection.name,
            .type = connection.type,
            .environment = connection.environment,
            .database = connection.database,
            .isReadOnly = connection.isReadOnly,
            .isActive = active && active->id == connection.id,
            .sessionOpen = m_sessions.isOpen(connection.id),
        });
    }
    return MCPTextFormatter::encodeConnections(descriptors);
}

QCoro::Task<QString> MCPRequestHandler::listConnections(ToolCall)
{
    co_return describe(m_connectionManager.connections());
}

QCoro::Task<QString> MCPRequestHandler::getActiveConnection(ToolCall)
{
    if (!m_connectionManager.activeConnection())
        throw ToolError::noConnection();
    co_return describe({ *m_connectionManager.activePlace() });
}

QCoro::Task<QString> MCPRequestHandler::connectConnection(ToolCall call)
{
    const Connection connection = savedConnection(soleConnectionID(call));
    co_await awaitFor(this, resolveEngine(call));
    co_return describe({ connection });
}

QCoro::Task<QString> MCPRequestHandler::disconnectConnection(ToolCall call)
{
    const QUuid id = soleConnectionID(call);
    // First, so that the session of a connection that was deleted meanwhile can be ended too.
    endCalls({ MCPError::toolFailed, "Query was cancelled: an agent has closed this session" },
             [&](const CallEnd &other) { return other.connection == id && &other != call.end.get(); });
    m_writes[call.agent].forgetSession(id);
    co_await awaitFor(this, m_sessions.close(id));
    co_return describe({ savedConnection(id) });
}

#include "bridge/tools/MCPRequestHandler.h"

#include "platform/waiting/Await.h"
#include "wire/MCPServerConfig.h"

/// A message that may hold credentials is replaced as a whole, never shown in part.
static QString sanitizedErrorMessage(const std::exception &error)
{
    const QString message = errorMessage(error);
    for (const char *marker : { "postgresql://", "postgres://", "mysql://", "mariadb://", "mongodb://",
                                "mongodb+srv://", "password=", "passphrase=", "token=", "secret=", "private_key=" }) {
        if (message.contains(QLatin1String(marker), Qt::CaseInsensitive))
            return "Database operation failed.";
    }
    return message;
}

QCoro::Task<MCPToolResponse> MCPRequestHandler::handle(MCPToolRequest request, pid_t agent, std::stop_token stop)
{
    const ToolCall call { std::move(request), agent, stop };
    MCPError failure;
    try {
        co_return MCPToolResponse::answer(co_await awaitFor(this, runTool(call)));
    } catch (const ToolError &error) {
        co_return MCPToolResponse::failure({ error.code(), error.message() });
    } catch (const std::exception &error) {
        failure = { MCPError::toolFailed, sanitizedErrorMessage(error) };
    }
    if (const auto id = call.argument<QString>("connection_id"))
        co_await m_sessions.closeIfLost(QUuid(*id), stop);
    co_return MCPToolResponse::failure(failure);
}

QCoro::Task<QString> MCPRequestHandler::runTool(const ToolCall &call)
{
    static const std::map<QString, QCoro::Task<QString> (MCPRequestHandler::*)(ToolCall)> knownTools = {
        { "list_connections", &MCPRequestHandler::listConnections },
        { "get_active_connection", &MCPRequestHandler::getActiveConnection },
        { "connect_connection", &MCPRequestHandler::connectConnection },
        { "disconnect_connection", &MCPRequestHandler::disconnectConnection },
        { "execute_query", &MCPRequestHandler::executeQuery },
        { "explain_query", &MCPRequestHandler::explainQuery },
        { "get_schema", &MCPRequestHandler::getSchema },
        { "search_schema", &MCPRequestHandler::searchSchema },
        { "check_drift", &MCPRequestHandler::checkDrift },
        { "mongo_list_databases", &MCPRequestHandler::mongoListDatabases },
        { "mongo_list_collections", &MCPRequestHandler::mongoListCollections },
        { "mongo_find", &MCPRequestHandler::mongoFind },
        { "mongo_aggregate", &MCPRequestHandler::mongoAggregate },
    };
    if (!MCPServerConfig::load().enabled)
        throw ToolError(MCPError::switchedOff, "MCP is off. Enable it in Brindle > Settings > Integrations.");
    const auto tool = knownTools.find(call.tool);
    if (tool == knownTools.end())
        throw ToolError(MCPError::unknownTool, "Unknown tool: " + call.tool);
    if (const auto &window = m_connectionManager.activeConnection();
        window && !call.arguments.contains("connection_id"))
        m_writes[call.agent].knowsWindow(*window);
    return std::invoke(tool->second, this, call);
}

Connection MCPRequestHandler::savedConnection(const QUuid &id) const
{
    const auto connection = m_connectionManager.connection(id);
    if (!connection)
        throw ToolError(MCPError::connectionNotFound, "Saved connection not found.");
    return *connection;
}

QCoro::Task<std::shared_ptr<DatabaseEngine>> MCPRequestHandler::resolveEngine(ToolCall call)
{
    auto engine = m_connectionManager.activeEngine();
    if (const auto id = call.connectionSelection())
        engine = co_await awaitFor(this, m_sessions.engine(savedConnection(*id), call.stop));
    if (!engine)
        throw ToolError::noConnection();
    co_return engine;
}

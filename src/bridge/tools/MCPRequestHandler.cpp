#include "bridge/tools/MCPRequestHandler.h"

#include "connections/PasswordNeeded.h"
#include "platform/waiting/Stopping.h"
#include "wire/MCPServerConfig.h"
#include "wire/ToolCatalog.h"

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

/// All that an agent reads of a call that has not succeeded.
static MCPError failureOf(const std::exception &error, const CallEnd &end)
{
    const auto *refusal = dynamic_cast<const ToolError *>(&error);
    if (refusal)
        return end.reason.value_or(MCPError { refusal->code(), refusal->message() });
    QString message = sanitizedErrorMessage(error);
    if (const auto *needed = dynamic_cast<const PasswordNeeded *>(&error); needed && needed->hasKeyRing())
        message += "\nNo password is saved for this connection.";
    if (!end.stop.stop_requested() && message == DatabaseError::queryCancelled().message())
        message += ": the user has closed or changed this connection.";
    if (!end.reason)
        return { MCPError::toolFailed, message };
    const auto *failure = dynamic_cast<const DatabaseError *>(&error);
    const bool saysMore = !isCancellation(error) || dynamic_cast<const ConnectRefused *>(&error)
        || (failure && !failure->carriedOut().isEmpty());
    const QString reason = end.reason->message;
    return { end.reason->code, saysMore ? reason + (reason.endsWith('.') ? " " : ". ") + message : reason };
}

MCPRequestHandler::MCPRequestHandler(ConnectionManager &connectionManager, MCPConnectionSessionStore &sessions,
                                     DriftChecker &drift)
    : m_connectionManager(connectionManager),
      m_sessions(sessions),
      m_drift(drift)
{
    // Servers look for deadlocks after a second, and may end the user's transaction over one.
    m_look.setInterval(std::chrono::milliseconds(250));
    connect(&m_look, &QTimer::timeout, this, &MCPRequestHandler::lookForWaitingUser);
    for (const auto changed : { &ConnectionManager::activeSessionChanged, &ConnectionManager::currentSchemaChanged }) {
        connect(&connectionManager, changed, this, [this] {
            for (auto &[agent, writes] : m_writes)
                showWindow(writes);
        });
    }
    connect(&connectionManager, &ConnectionManager::connectionsChanged, this,
            &MCPRequestHandler::endCallsOnChangedConnections);
    settings().observe(mcpAllowWrites, this, [this] {
        const ToolError why = ToolError::writesDisabled();
        if (!MCPServerConfig::load().allowWrites)
            endCalls({ why.code(), why.message() }, &CallEnd::isWriting);
    });
}

/// Where an agent's bare names lead. It writes in a session of its own, which lacks the user's temporary tables.
static QStringList searchedSchemas(const SchemaInfo &schema)
{
    const auto isFound = [](const TableInfo &table) { return !table.needsSchema; };
    QStringList names;
    for (const SchemaEntry &entry : schema.schemas) {
        if (entry.name.startsWith("pg_temp_"))
            continue;
        if (std::ranges::any_of(entry.tables, isFound) || std::ranges::any_of(entry.views, isFound))
            names << entry.name;
    }
    return names;
}

void MCPRequestHandler::showWindow(AgentWrites &writes) const
{
    if (const auto window = m_connectionManager.activePlace())
        writes.showWindow(*window, searchedSchemas(m_connectionManager.currentSchema().value_or(SchemaInfo())));
}

void MCPRequestHandler::endCalls(const MCPError &why, const std::function<bool(const CallEnd &)> &concerns)
{
    std::erase_if(m_calls, [](const auto &call) { return call.expired(); });
    for (const auto &each : std::vector(m_calls)) {
        const auto call = each.lock();
        if (call && (!concerns || concerns(*call)))
            call->request(why);
    }
}

void MCPRequestHandler::endCallsOnChangedConnections()
{
    for (const QUuid &id : m_sessions.connections()) {
        const auto saved = m_connectionManager.connection(id);
        if (saved && !m_sessions.isOutdated(*saved))
            continue;
        endCalls(saved ? MCPError { MCPError::toolFailed, "The user has changed this connection" }
                       : MCPError { MCPError::connectionNotFound, "The user has deleted this connection" },
                 [id](const CallEnd &call) { return call.connection == id; });
        launch(m_sessions.close(id));
    }
}

QCoro::Task<MCPToolResponse> MCPRequestHandler::handle(MCPToolRequest request, pid_t agent,
                                                       std::shared_ptr<CallEnd> end)
{
    AgentWrites &writes = m_writes[agent];
    showWindow(writes);
    const ToolCall call = writes.received({ std::move(request), agent, end->stop.get_token(), end });
    if (const auto id = call.argument<QString>("connection_id"))
        end->connection = QUuid(*id);
    m_calls.push_back(end);
    if (!m_look.isActive())
        m_look.start();
    std::optional<ToolWarning> warning;
    MCPError failure;
    try {
        co_return MCPToolResponse::answer(co_await awaitFor(this, runTool(call)));
    } catch (const ToolWarning &error) {
        warning = error;
    } catch (const ToolError &error) {
        co_return MCPToolResponse::failure(failureOf(error, *end));
    } catch (const std::exception &error) {
        failure = failureOf(error, *end);
    }
    if (warning) {
        // The calls that the agent has made in parallel arrive within this time.
        co_await awaitFor(this, pauseOf(std::chrono::milliseconds(100)));
        writes.noteAnswer(call, *warning);
        co_return MCPToolResponse::failure({ warning->code(), warning->message() });
    }
    co_return MCPToolResponse::failure(failure);
}

void MCPRequestHandler::requireSwitchedOn()
{
    if (!MCPServerConfig::load().enabled)
        throw ToolError(MCPError::switchedOff, "MCP is off. Enable it in Brindle > Settings > Integrations.");
}

/// An agent that misspells connection_id means another connection than the window's.
static void requireKnownArguments(const MCPToolRequest &request)
{
    const QStringList known = toolArguments(request.tool);
    if (known.isEmpty())
        return; // some clients cannot call a tool without any, and send a filler
    for (const auto &[name, value] : request.arguments) {
        if (known.contains(name))
            continue;
        if (known == QStringList("connection_id")) {
            throw ToolError(MCPError::invalidArguments,
                            "Only connection_id is accepted; credentials stay in the key ring.");
        }
        throw ToolError(MCPError::invalidArguments,
                        "Unknown argument: " + name + ". " + request.tool + " takes " + known.join(", ") + '.');
    }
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
    requireSwitchedOn();
    const auto tool = knownTools.find(call.tool);
    if (tool == knownTools.end())
        throw ToolError(MCPError::unknownTool, "Unknown tool: " + call.tool);
    requireKnownArguments(call);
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
    call.end->engine = std::dynamic_pointer_cast<SQLDatabaseEngine>(engine);
    co_return engine;
}

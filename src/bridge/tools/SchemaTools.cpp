#include "bridge/tools/MCPRequestHandler.h"
#include "bridge/tools/MCPTextFormatter.h"
#include "drift/check/DriftChecker.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"

QCoro::Task<QString> MCPRequestHandler::getSchema(ToolCall call)
{
    const auto engine = co_await awaitFor(this, resolveEngine(call));
    const SchemaInfo schema = co_await awaitFor(this, forAgent([&] { return engine->fetchSchema(call.stop); }));
    QList<TableInfo> tables = schema.tables();
    const auto wanted = call.argument<QString>("table");
    const auto isWanted = [&wanted](const TableInfo &table) {
        return !wanted || table.name.compare(*wanted, Qt::CaseInsensitive) == 0
            || table.id().compare(*wanted, Qt::CaseInsensitive) == 0;
    };
    tables.removeIf([&isWanted](const TableInfo &table) { return table.isView() || !isWanted(table); });
    if (wanted && tables.isEmpty())
        throw ToolError::failed("Table not found: " + *wanted);
    const auto notes = co_await awaitFor(this, m_drift.ormTableNotes(tables, call.stop));
    co_return co_await asTask(runInBackground(
        [=] { return MCPTextFormatter::formatSchema(tables, QualifyingNames(schema.schemas), notes); }));
}

QCoro::Task<QString> MCPRequestHandler::searchSchema(ToolCall call)
{
    const QString query = call.requiredText("query");
    const QString type = call.argument<QString>("type").value_or("all");
    const auto engine = co_await awaitFor(this, resolveEngine(call));
    SchemaInfo schema = co_await awaitFor(this, forAgent([&] { return engine->fetchSchema(call.stop); }));
    const bool wantsRoutines
        = isSearched(MCPSearchItemType::function, type) || isSearched(MCPSearchItemType::procedure, type);
    if (const auto sqlEngine = std::dynamic_pointer_cast<SQLDatabaseEngine>(engine); sqlEngine && wantsRoutines)
        schema = co_await awaitFor(this, forAgent([&] { return sqlEngine->fetchRoutines(schema, call.stop); }));
    co_return co_await asTask(runInBackground(
        [=] { return MCPTextFormatter::formatSearchResults(searchItems(schema.schemas, query, type)); }));
}

QCoro::Task<QString> MCPRequestHandler::checkDrift(ToolCall call)
{
    const auto &active = m_connectionManager.activeConnection();
    if (const auto id = call.connectionSelection(); id && (!active || active->id != *id))
        throw ToolError::failed("check_drift requires the active Brindle connection and ORM context.");
    if (!active)
        throw ToolError::noConnection();
    if (!m_drift.projectOf(active->id))
        throw ToolError(MCPError::noProject, "No ORM detected. Connect via `brin .` from your project directory.");
    try {
        const Asker agent { "An AI agent wants to check “" + active->name + "” for drift.", call.stop };
        co_return MCPTextFormatter::formatDriftResult(
            co_await awaitFor(this, m_drift.performDriftCheck({}, call.stop, agent)));
    } catch (const Error &error) {
        throw ToolError::failed(error.message()); // the check has masked it
    }
}

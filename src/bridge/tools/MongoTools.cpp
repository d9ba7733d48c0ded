/*
 * Carries out the agents' MongoDB tools on the connection in the window. Each tool takes its
 * arguments from the call, has mongoEngine find the engine or throw, awaits the answer and hands
 * it to MCPTextFormatter. Listings, finds and reading pipelines run directly under the call's stop
 * token. A pipeline with a writing stage must first pass checkWrite and then goes through
 * runWrite.
 */
#include "bridge/tools/MCPRequestHandler.h"
#include "bridge/tools/MCPTextFormatter.h"
#include "engines/mongo/MongoEngine.h"
#include "model/engine/SessionWork.h"
#include "platform/waiting/Await.h"
#include "platform/json/JsonSyntax.h"

namespace {

struct Pipeline {
    /// As the agent wrote them: the order of a $sort's keys counts, and so does every digit.
    QStringList stages;
    bool writes = false;
};

bool hasWritingStage(const JsonSyntax &value)
{
    const QString key = value.key().section(QChar::Null, 0, 0); // there BSON's names end
    // Looks at every depth, since a stage can hold pipelines of its own. A key of that name
    // anywhere, even in plain data, makes the whole pipeline count as writing.
    return key == "$out" || key == "$merge" || std::ranges::any_of(value.children, hasWritingStage);
}

Pipeline readPipeline(const QString &text)
{
    JsonSyntax root;
    try {
        root = JsonSyntax::parse(text);
    } catch (const JsonError &error) {
        throw ToolError::failed("Invalid pipeline JSON: " + error.message());
    }
    // An empty array passes and gives a pipeline without stages. A single stage that is not
    // wrapped in an array is refused.
    if (root.kind != JsonSyntax::Kind::array || !std::ranges::all_of(root.children, &JsonSyntax::isObject))
        throw ToolError::failed("Pipeline must be a JSON array of stage documents.");

    Pipeline pipeline { .writes = hasWritingStage(root) };
    for (const JsonSyntax &stage : root.children)
        pipeline.stages.append(stage.compactText());
    return pipeline;
}

// Formats on a background thread, as many documents may take long. The lambda holds its own copy
// of the list, so the work does not depend on this function's parameter.
QCoro::Task<QString> textOf(MongoDocuments documents)
{
    return asTask(runInBackground([documents] { return MCPTextFormatter::formatMongoDocuments(documents); }));
}

}

// Never returns null. A call without a connection id means the window's connection, and one that
// names it by id is accepted too. The caller shares ownership, so the engine lives on while a
// request uses it.
std::shared_ptr<MongoEngine> MCPRequestHandler::mongoEngine(const ToolCall &call) const
{
    const auto &window = m_connectionManager.activeConnection();
    if (!window)
        throw ToolError::noConnection();
    const QString inWindow = "the connection that is open in Brindle's window, “" + window->name + "”";
    if (const auto id = call.connectionSelection(); id && window->id != *id) {
        throw ToolError::failed("Not run: " + call.tool + " works on " + inWindow
                                + ", and not on the one that connection_id names.");
    }
    auto engine = m_connectionManager.activeEngineAs<MongoEngine>();
    if (!engine)
        throw ToolError::failed("Not run: " + inWindow + ", is no MongoDB connection. Use execute_query there.");
    return engine;
}

QCoro::Task<QString> MCPRequestHandler::mongoListDatabases(ToolCall call)
{
    co_return MCPTextFormatter::formatMongoDatabases(
        co_await asTask(forAgent([&] { return mongoEngine(call)->listDatabases(call.stop); })));
}

QCoro::Task<QString> MCPRequestHandler::mongoListCollections(ToolCall call)
{
    const QString database = call.requiredName("database");
    co_return MCPTextFormatter::formatMongoCollections(
        co_await asTask(forAgent([&] { return mongoEngine(call)->listCollections(database, call.stop); })));
}

QCoro::Task<QString> MCPRequestHandler::mongoFind(ToolCall call)
{
    const QString database = call.requiredName("database");
    // An absent filter becomes "{}", which matches every document. Sort, projection and skip stay
    // unset when the agent leaves them out.
    const MongoRequest::Find request {
        .collection = call.requiredName("collection"),
        .filter = call.argument<QString>("filter").value_or("{}"),
        .options = {
            .sort = call.argument<QString>("sort"),
            .projection = call.argument<QString>("projection"),
            .limit = call.rowLimit(),
            .skip = call.argument<qint64>("skip"),
        },
    };
    co_return co_await textOf(
        co_await asTask(forAgent([&] { return mongoEngine(call)->find(database, request, call.stop); })));
}

QCoro::Task<QString> MCPRequestHandler::mongoAggregate(ToolCall call)
{
    const QString database = call.requiredName("database");
    const QString collection = call.requiredName("collection");
    const auto text = call.argument<QString>("pipeline");
    if (!text)
        throw ToolError::missing("pipeline (JSON array of stages)");
    const Pipeline pipeline = readPipeline(*text);
    const auto engine = mongoEngine(call);
    // Serves both paths, which differ in the token: a reading is stopped by the call's own, a
    // write by that of the work which runWrite begins. It has to be a std::function, not a bare
    // lambda, for runWrite to deduce its Answer type. The captured copies keep the engine and the
    // stages alive.
    const std::function aggregate
        = [=](std::stop_token stop) { return engine->aggregate(database, { collection, pipeline.stages }, stop); };
    if (!pipeline.writes)
        co_return co_await textOf(co_await asTask(forAgent([&] { return aggregate(call.stop); })));
    // Must stay ahead of runWrite: if it throws, the pipeline has not been sent. runWrite can
    // still refuse afterwards, when the engine's work is closed to agents.
    checkWrite(call);
    co_return co_await textOf(co_await awaitFor(this, runWrite(call, engine, aggregate)));
}

#include "bridge/tools/MCPRequestHandler.h"
#include "bridge/tools/MCPTextFormatter.h"
#include "engines/mongo/MongoEngine.h"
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
    if (root.kind != JsonSyntax::Kind::array || !std::ranges::all_of(root.children, &JsonSyntax::isObject))
        throw ToolError::failed("Pipeline must be a JSON array of stage documents.");

    Pipeline pipeline { .writes = hasWritingStage(root) };
    for (const JsonSyntax &stage : root.children)
        pipeline.stages.append(stage.compactText());
    return pipeline;
}

QCoro::Task<QString> documentsText(QFuture<MongoDocuments> answer)
{
    const MongoDocuments documents = co_await asTask(answer);
    co_return co_await asTask(
        runInBackground([documents] { return MCPTextFormatter::formatMongoDocuments(documents); }));
}

}

std::shared_ptr<MongoEngine> MCPRequestHandler::mongoEngine() const
{
    auto engine = m_connectionManager.activeEngineAs<MongoEngine>();
    if (!engine)
        throw ToolError::noConnection();
    return engine;
}

void MCPRequestHandler::requireWindowsConnection(const ToolCall &call) const
{
    const auto &window = m_connectionManager.activeConnection();
    if (const auto id = call.connectionSelection(); id && window && window->id != *id) {
        throw ToolError::failed("Not run: " + call.tool + " works on the connection that is open in Brindle's window, “"
                                + window->name + "”, and not on the one that connection_id names.");
    }
}

QCoro::Task<QString> MCPRequestHandler::mongoListDatabases(ToolCall call)
{
    co_return MCPTextFormatter::formatMongoDatabases(
        co_await asTask(forAgent([&] { return mongoEngine()->listDatabases(call.stop); })));
}

QCoro::Task<QString> MCPRequestHandler::mongoListCollections(ToolCall call)
{
    const QString database = call.requiredName("database");
    co_return MCPTextFormatter::formatMongoCollections(
        co_await asTask(forAgent([&] { return mongoEngine()->listCollections(database, call.stop); })));
}

QCoro::Task<QString> MCPRequestHandler::mongoFind(ToolCall call)
{
    const QString database = call.requiredName("database");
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
    co_return co_await documentsText(forAgent([&] { return mongoEngine()->find(database, request, call.stop); }));
}

QCoro::Task<QString> MCPRequestHandler::mongoAggregate(ToolCall call)
{
    const QString database = call.requiredName("database");
    const QString collection = call.requiredName("collection");
    const auto text = call.argument<QString>("pipeline");
    if (!text)
        throw ToolError::missing("pipeline (JSON array of stages)");
    const Pipeline pipeline = readPipeline(*text);
    std::shared_ptr<const void> running;
    if (pipeline.writes) {
        requireWindowsConnection(call);
        call.arguments.erase("connection_id");
        checkWrite(call);
        running = m_connectionManager.noteRunningScript(call.stop);
    }
    co_return co_await documentsText(
        forAgent([&] { return mongoEngine()->aggregate(database, { collection, pipeline.stages }, call.stop); }));
}

#include "engines/mongo/MongoCommands.h"

#include "engines/mongo/shell/ShellTextCursor.h"
#include "model/engine/DatabaseError.h"
#include "platform/json/Json.h"
#include "platform/json/JsonSyntax.h"

namespace {

QString parseCommandJSON(const QString &text, const char *label)
{
    const QString json = text.trimmed();
    try {
        return json.isEmpty() ? "{}" : JsonSyntax::parse(json).compactText();
    } catch (const JsonError &error) {
        throw DatabaseError::queryFailed(QString("Invalid %1 JSON: %2").arg(label, error.message()));
    }
}

QString explainedCommand(const MongoRequest::Find &request)
{
    QString command = QString(R"({"find":%1,"filter":%2)")
                          .arg(jsonStringLiteral(request.collection), parseCommandJSON(request.filter, "filter"));
    const auto addCount = [&command](const char *key, std::optional<qint64> count) {
        if (count > 0)
            command += QString(R"(,"%1":%2)").arg(key).arg(*count);
    };
    const auto addDocument = [&command](const char *key, const std::optional<QString> &json) {
        if (json && !json->isEmpty())
            command += QString(R"(,"%1":%2)").arg(key, parseCommandJSON(*json, key));
    };
    addCount("limit", request.options.limit);
    addDocument("projection", request.options.projection);
    addCount("skip", request.options.skip);
    addDocument("sort", request.options.sort);
    return command + '}';
}

QString explainedCommand(const MongoRequest::FindOne &request) { return explainedCommand(request.asFind()); }

QString explainedCommand(const MongoRequest::Aggregate &request)
{
    QStringList stages;
    for (const QString &stage : request.pipeline)
        stages.append(parseCommandJSON(stage, "stage"));
    return QString(R"({"aggregate":%1,"cursor":{},"pipeline":[%2]})")
        .arg(jsonStringLiteral(request.collection), stages.join(','));
}

QString explainedCommand(const MongoRequest::Count &request)
{
    return QString(R"({"count":%1,"query":%2})")
        .arg(jsonStringLiteral(request.collection), parseCommandJSON(request.filter, "query"));
}

QString explainedCommand(const MongoRequest::Distinct &request)
{
    return QString(R"({"distinct":%1,"key":%2,"query":%3})")
        .arg(jsonStringLiteral(request.collection), jsonStringLiteral(request.field),
             parseCommandJSON(request.filter, "query"));
}

QString explainedCommand(const MongoRequest::RunCommand &)
{
    throw DatabaseError::unsupportedOperation("runCommand cannot be wrapped with explain");
}

}

QString makeDistinctCommand(const MongoRequest::Distinct &request)
{
    if (!withoutBlanks(request.filter).isEmpty() && !JsonSyntax::tryParse(request.filter))
        throw DatabaseError::queryFailed("Invalid distinct filter JSON");
    return explainedCommand(request);
}

QString makeExplainCommand(const MongoRequest &request, ExplainVerbosity verbosity)
{
    return QString(R"({"explain":%1,"verbosity":"%2"})")
        .arg(std::visit([](const auto &operation) { return explainedCommand(operation); }, request.operation),
             rawValue(request.explain.value_or(verbosity)));
}

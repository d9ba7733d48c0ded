#include "editor/completion/MongoCompletion.h"

#include "editor/text/Words.h"
#include "engines/mongo/shell/MongoShellParser.h"

namespace {

using Completions = QList<MongoCompletion>;

struct Entry {
    const char *token;
    const char *summary;
    std::optional<MongoServerVersion> requiredVersion;
};

constexpr Entry keywords[] = {
    { "db", "Current database handle" },
    { "null", "Null value" },
    { "true", "Boolean true" },
    { "false", "Boolean false" },
    { "var", "Declare variable" },
    { "let", "Declare block variable" },
    { "const", "Declare constant" },
    { "function", "Declare function" },
    { "if", "Conditional" },
    { "else", "Conditional alternative" },
    { "return", "Return from function" },
    { "ObjectId", "BSON ObjectId constructor" },
    { "ISODate", "ISO date constructor" },
    { "NumberLong", "Int64 constructor" },
    { "NumberDecimal", "Decimal128 constructor" },
};

constexpr Entry methods[] = {
    { "find", "Read documents matching a filter" },
    { "findOne", "Read a single matching document" },
    { "aggregate", "Run an aggregation pipeline" },
    { "count", "Legacy count (use countDocuments)" },
    { "countDocuments", "Count documents matching a filter" },
    { "estimatedDocumentCount", "Fast metadata-based count" },
    { "distinct", "Distinct values for a field" },
    { "runCommand", "Send a raw command" },
    { "getIndexes", "List indexes on this collection" },
    { "stats", "Collection statistics" },
};

constexpr Entry cursorMethods[] = {
    { "sort", "Sort cursor results" },
    { "limit", "Cap the number of returned docs" },
    { "skip", "Skip N documents" },
    { "project", "Field projection" },
    { "projection", "Field projection (alias)" },
    { "explain", "Explain the query plan" },
    { "toArray", "Materialize cursor (shell)" },
    { "pretty", "Pretty-print cursor (shell)" },
};

constexpr Entry aggregationStages[] = {
    { "$match", "Filter documents" },
    { "$project", "Shape output fields" },
    { "$group", "Group + accumulate" },
    { "$sort", "Sort stream" },
    { "$limit", "Cap output count" },
    { "$skip", "Skip N documents" },
    { "$count", "Replace stream with count" },
    { "$unwind", "Explode array field" },
    { "$addFields", "Add computed fields" },
    { "$set", "Alias for $addFields" },
    { "$unset", "Remove fields" },
    { "$replaceRoot", "Replace document root" },
    { "$replaceWith", "Alias for $replaceRoot" },
    { "$sortByCount", "Group + count + sort desc" },
    { "$out", "Write stream to collection" },
    { "$merge", "Upsert stream into collection" },
    { "$bucket", "Group docs into buckets" },
    { "$bucketAuto", "Auto-sized bucketing" },
    { "$sample", "Random sample" },
    { "$collStats", "Collection-level stats" },
    { "$indexStats", "Per-index usage stats" },
    { "$unionWith", "Union with another collection" },
    { "$densify", "Fill gaps in numeric series" },
    { "$documents", "Inline literal documents" },
    { "$fill", "Fill missing values" },
    { "$setWindowFields", "Window-frame computations" },
    { "$lookup", "Left-outer join", MongoServerVersion { 3, 6 } },
    { "$facet", "Multiple sub-pipelines", MongoServerVersion { 3, 4 } },
    { "$graphLookup", "Recursive graph traversal", MongoServerVersion { 3, 4 } },
};

constexpr Entry queryOperators[] = {
    { "$eq", "Equal to" },
    { "$ne", "Not equal" },
    { "$gt", "Greater than" },
    { "$gte", "Greater than or equal" },
    { "$lt", "Less than" },
    { "$lte", "Less than or equal" },
    { "$in", "Value is in array" },
    { "$nin", "Value is not in array" },
    { "$exists", "Field exists / does not exist" },
    { "$type", "Field type filter" },
    { "$regex", "Regex match" },
    { "$or", "Logical OR" },
    { "$and", "Logical AND" },
    { "$not", "Negate operator" },
    { "$nor", "Logical NOR" },
    { "$expr", "Aggregation expression" },
    { "$elemMatch", "Match an array element" },
    { "$size", "Match array size" },
    { "$all", "Array contains all" },
    { "$mod", "Modulo match" },
    { "$text", "Text search" },
    { "$jsonSchema", "JSON Schema match" },
};

Completions completions(std::span<const Entry> entries, MongoCompletionKind kind)
{
    Completions list;
    for (const Entry &entry : entries)
        list.append({ entry.token, kind, entry.summary, entry.requiredVersion });
    return list;
}

Completions candidates(QStringView beforeWord, QStringView word, const QStringList &collections)
{
    using enum MongoCompletionKind;
    if (word.startsWith('$'))
        return completions(aggregationStages, aggregationStage) + completions(queryOperators, queryOperator);
    const QStringView receiver = beforeWord.endsWith('.') ? trailingWord(beforeWord.chopped(1)) : QStringView();
    if (receiver.isEmpty())
        return completions(keywords, keyword) + completions(methods, method);
    if (receiver != u"db")
        return completions(methods, method) + completions(cursorMethods, cursorMethod);
    Completions list;
    for (const QString &name : collections) {
        const QString token = MongoShellParser::collectionExpression(name).sliced(QStringView(u"db.").size());
        list.append({ token, collection, "Collection", {}, name });
    }
    return list;
}

}

bool MongoCompletion::isSupportedBy(const std::optional<MongoCapabilities> &server) const
{
    return !requiredVersion || !server || server->supports(*requiredVersion);
}

QString MongoCompletion::summaryFor(const std::optional<MongoCapabilities> &server) const
{
    if (isSupportedBy(server))
        return summary;
    return summary + QString("  ·  MongoDB %1.%2+").arg(requiredVersion->major).arg(requiredVersion->minor);
}

QStringView mongoWordAtEnd(QStringView text)
{
    const QStringView token = trailingToken(text);
    return text.chopped(token.size()).endsWith('$') ? text.last(token.size() + 1) : token;
}

Completions mongoCompletions(QStringView textBeforeCaret, const QStringList &collections)
{
    const QStringView word = mongoWordAtEnd(textBeforeCaret);
    if (word.isEmpty())
        return {};
    Completions beginning;
    Completions containing;
    for (const MongoCompletion &candidate : candidates(textBeforeCaret.chopped(word.size()), word, collections)) {
        if (const qsizetype place = candidate.name.indexOf(word, 0, Qt::CaseInsensitive); place >= 0)
            (place == 0 ? beginning : containing).append(candidate);
    }
    return beginning.isEmpty() ? containing : beginning;
}

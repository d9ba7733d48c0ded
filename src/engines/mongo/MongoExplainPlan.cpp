#include "engines/mongo/MongoExplainPlan.h"

#include "platform/json/JsonSyntax.h"
#include "platform/text/NumberText.h"

#include <cmath>

using Kind = JsonSyntax::Kind;

namespace {

/// The digits of a plain number, or of one of the objects in which canonical Extended JSON writes numbers.
std::optional<QString> numberText(const JsonSyntax &value)
{
    if (value.kind == Kind::number)
        return value.token.toString();
    for (const QStringView key : { u"$numberInt", u"$numberLong", u"$numberDouble" }) {
        if (const JsonSyntax *digits = value.children.size() == 1 ? value.member(key, Kind::string) : nullptr)
            return digits->string();
    }
    return std::nullopt;
}

std::optional<double> readNumber(const JsonSyntax &value)
{
    const auto number = parseDouble(numberText(value).value_or("").toStdString());
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<qint64> readCount(const JsonSyntax &value)
{
    const auto number = readNumber(value);
    return number && std::abs(*number) < 0x1p63 ? std::optional(qint64(*number)) : std::nullopt;
}

std::optional<QString> readString(const JsonSyntax *value)
{
    return value && value->kind == Kind::string ? std::optional(value->string()) : std::nullopt;
}

/// Puts plain numbers in the place of the objects that stand for them.
void unwrapNumbers(JsonSyntax &value)
{
    if (value.isObject() && readNumber(value))
        value = { Kind::number, value.children.front().token.sliced(1).chopped(1), value.keyToken };
    std::ranges::for_each(value.children, unwrapNumbers);
}

/// All but those whose order tells one index or sort from another.
void sortKeys(JsonSyntax &value)
{
    static const QStringList orderedKeys { "keyPattern", "sortPattern", "$sort" };
    if (orderedKeys.contains(value.key()))
        return;
    if (value.isObject())
        value.sortMembers();
    std::ranges::for_each(value.children, sortKeys);
}

QString textForm(JsonSyntax value)
{
    sortKeys(value);
    if (value.kind == Kind::boolean)
        return value.token == u"true" ? "1" : "0";
    return value.kind == Kind::string ? value.string() : value.compactText();
}

QueryPlanNode parseMongoPlanStage(const JsonSyntax &stage);
std::optional<QueryPlanNode> parseExplanation(const JsonSyntax &explanation);

/// A shard gives its plan alone, or a whole explanation of its own.
QueryPlanNode parseMongoShardPlan(const JsonSyntax &shard, const QString &name)
{
    std::optional<QueryPlanNode> plan = parseExplanation(shard);
    for (const QStringView key : { u"executionStages", u"winningPlan" }) {
        if (const JsonSyntax *stage = shard.member(key, Kind::object); stage && !plan)
            plan = parseMongoPlanStage(*stage);
    }
    if (!plan)
        plan = parseMongoPlanStage(shard);
    plan->extra.remove("shardName");
    return { .nodeType = "<SHARD>", .relation = name, .children = { *std::move(plan) } };
}

/// The objects in the array of this name.
std::vector<const JsonSyntax *> objectsIn(const JsonSyntax &parent, QStringView name)
{
    std::vector<const JsonSyntax *> objects;
    if (const JsonSyntax *array = parent.member(name, Kind::array)) {
        for (const JsonSyntax &element : array->children) {
            if (element.isObject())
                objects.push_back(&element);
        }
    }
    return objects;
}

QueryPlanNode parseMongoPlanStage(const JsonSyntax &stage)
{
    // Newer servers wrap the stages of a plan that their slot-based engine runs.
    if (const JsonSyntax *wrapped = stage.member(u"queryPlan", Kind::object); wrapped && !stage.member(u"stage"))
        return parseMongoPlanStage(*wrapped);

    // The last four belong to the joins and branches of the slot-based engine.
    static const QStringList inputKeys { "inputStage", "outerStage", "innerStage", "thenStage", "elseStage" };
    QueryPlanNode node { .nodeType = readString(stage.member(u"stage")).value_or("UNKNOWN") };
    for (const QString &key : inputKeys) {
        if (const JsonSyntax *input = stage.member(key, Kind::object))
            node.children.push_back(parseMongoPlanStage(*input));
    }
    for (const JsonSyntax *input : objectsIn(stage, u"inputStages"))
        node.children.push_back(parseMongoPlanStage(*input));
    for (const JsonSyntax *shard : objectsIn(stage, u"shards"))
        node.children.push_back(
            parseMongoShardPlan(*shard, readString(shard->member(u"shardName")).value_or("<shard>")));

    static const QStringList structuralKeys = inputKeys + QStringList { "stage", "inputStages", "shards" };
    for (const JsonSyntax &member : stage.children) {
        const QString key = member.key();
        if (key == "executionTimeMillisEstimate")
            node.actualTotalTime = readNumber(member);
        else if (key == "nReturned")
            node.actualRows = readCount(member);
        else if (key == "docsExamined")
            node.docsExamined = readCount(member);
        else if (key == "keysExamined")
            node.keysExamined = readCount(member);
        else if (key == "filter")
            node.filter = textForm(member);
        else if (key == "indexName")
            node.indexName = readString(&member);
        else if (key == "keyPattern")
            node.keyPattern = textForm(member);
        else if (!structuralKeys.contains(key))
            node.extra.insert(key, textForm(member));
    }
    return node;
}

/// What was executed, else what was planned.
std::optional<QueryPlanNode> parseQueryPlan(const JsonSyntax &explanation)
{
    static constexpr std::pair<QStringView, QStringView> places[] {
        { u"executionStats", u"executionStages" },
        { u"queryPlanner", u"winningPlan" },
    };
    for (const auto &[sectionName, planName] : places) {
        const JsonSyntax *section = explanation.member(sectionName, Kind::object);
        if (const JsonSyntax *plan = section ? section->member(planName, Kind::object) : nullptr)
            return parseMongoPlanStage(*plan);
    }
    return std::nullopt;
}

/// The first member's key names the stage; what it took may stand beside it.
QueryPlanNode parseMongoPipelineStage(const JsonSyntax &element)
{
    const JsonSyntax &stage = element.children.front();
    QueryPlanNode node { .nodeType = stage.key() };
    if (const JsonSyntax *time = element.member(u"executionTimeMillisEstimate"))
        node.actualTotalTime = readNumber(*time);
    if (const JsonSyntax *rows = element.member(u"nReturned"))
        node.actualRows = readCount(*rows);
    if (node.nodeType != "$cursor" || !stage.isObject())
        node.extra.insert("body", textForm(stage));
    else if (auto plan = parseQueryPlan(stage))
        node.children.push_back(std::move(*plan));
    return node;
}

std::optional<QueryPlanNode> parseExplanation(const JsonSyntax &explanation)
{
    if (explanation.member(u"stages", Kind::array)) {
        QueryPlanNode pipeline { .nodeType = "PIPELINE" };
        for (const JsonSyntax *element : objectsIn(explanation, u"stages")) {
            if (!element->children.empty())
                pipeline.children.push_back(parseMongoPipelineStage(*element));
        }
        return pipeline;
    }
    if (explanation.member(u"queryPlanner", Kind::object))
        return parseQueryPlan(explanation);
    if (const JsonSyntax *shards = explanation.member(u"shards", Kind::object)) {
        QueryPlanNode node { .nodeType = "SHARDS" };
        for (const JsonSyntax &shard : shards->children)
            node.children.push_back(parseMongoShardPlan(shard.isObject() ? shard : JsonSyntax(), shard.key()));
        return node;
    }
    return std::nullopt;
}

}

std::optional<QueryPlanNode> parseMongoExplainPlan(const QString &reply)
{
    auto root = JsonSyntax::tryParse(reply);
    if (!root)
        return std::nullopt;
    unwrapNumbers(*root);
    return parseExplanation(*root);
}

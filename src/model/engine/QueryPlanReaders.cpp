#include "model/engine/QueryPlanReaders.h"

#include "platform/json/Json.h"
#include "platform/text/NumberText.h"

#include <cmath>

namespace {

/// Null for a text that is not JSON.
Json parseOrNull(const QString &text)
{
    try {
        return parseJson(text.toUtf8());
    } catch (const JsonError &) {
        return {};
    }
}

/// Moves an entry out of an object; null when there is none.
Json take(Json &object, const char *key)
{
    const auto found = object.find(key);
    if (found == object.end())
        return {};
    Json value = std::move(*found);
    object.erase(found);
    return value;
}

bool isArrayOf(const Json &value, Json::value_t kind)
{
    return value.is_array() && std::ranges::all_of(value, [kind](const Json &item) { return item.type() == kind; });
}

std::optional<QString> asText(const Json &value)
{
    return value.is_string() ? std::optional(value.get<QString>()) : std::nullopt;
}

std::optional<QStringList> asTexts(const Json &value)
{
    if (!isArrayOf(value, Json::value_t::string))
        return std::nullopt;
    QStringList texts;
    for (const Json &item : value)
        texts << item.get<QString>();
    return texts;
}

std::optional<double> asDouble(const Json &value)
{
    return value.is_number() ? std::optional(value.get<double>()) : std::nullopt;
}

/// Without its fraction. The estimate for a few cross joins lies beyond 64 bits.
std::optional<qint64> asRowCount(const Json &value)
{
    const auto number = asDouble(value);
    if (!number)
        return std::nullopt;
    return std::abs(*number) < 0x1p63 ? value.get<qint64>() : std::numeric_limits<qint64>::max();
}

std::optional<qint64> asWholeNumber(const Json &value)
{
    const auto number = asRowCount(value);
    return number && double(*number) == value.get<double>() ? number : std::nullopt;
}

QueryPlanNode readPostgreSQLNode(Json object)
{
    QueryPlanNode node {
        .nodeType = asText(take(object, "Node Type")).value_or("Unknown"),
        .relation = asText(take(object, "Relation Name")),
        .alias = asText(take(object, "Alias")),
        .startupCost = asDouble(take(object, "Startup Cost")),
        .totalCost = asDouble(take(object, "Total Cost")),
        .planRows = asRowCount(take(object, "Plan Rows")),
        .planWidth = asWholeNumber(take(object, "Plan Width")),
        .actualStartupTime = asDouble(take(object, "Actual Startup Time")),
        .actualTotalTime = asDouble(take(object, "Actual Total Time")),
        .actualRows = asRowCount(take(object, "Actual Rows")),
        .actualLoops = asWholeNumber(take(object, "Actual Loops")),
        .filter = asText(take(object, "Filter")),
        .joinType = asText(take(object, "Join Type")),
        .hashCond = asText(take(object, "Hash Cond")),
        .indexCond = asText(take(object, "Index Cond")),
        .indexName = asText(take(object, "Index Name")),
        .sortKey = asTexts(take(object, "Sort Key")),
    };
    if (Json plans = take(object, "Plans"); isArrayOf(plans, Json::value_t::object)) {
        for (Json &plan : plans)
            node.children.push_back(readPostgreSQLNode(std::move(plan)));
    }
    object.erase("Schema");
    for (const auto &[key, value] : object.items())
        node.extra[QString::fromStdString(key)] = asText(value).value_or(QString::fromUtf8(jsonBytes(value)));
    return node;
}

std::optional<double> readMySQLCost(Json &object)
{
    Json costs = take(object, "cost_info");
    const Json cost = take(costs, "query_cost");
    return cost.is_string() ? parseDouble(cost.get_ref<const std::string &>()) : std::nullopt;
}

QueryPlanNode readMySQLTable(Json table)
{
    return {
        .nodeType = asText(take(table, "access_type")).value_or("Unknown"),
        .relation = asText(take(table, "table_name")),
        .totalCost = readMySQLCost(table),
        .planRows
        = asRowCount(take(table, table.contains("rows_examined_per_scan") ? "rows_examined_per_scan" : "rows")),
        .filter = asText(take(table, "attached_condition")),
        .indexName = asText(take(table, "key")),
    };
}

QueryPlanNode readMySQLBlock(Json block)
{
    QueryPlanNode node { .nodeType = "Query Block", .totalCost = readMySQLCost(block) };
    if (Json table = take(block, "table"); table.is_object())
        node.children.push_back(readMySQLTable(std::move(table)));
    if (Json loop = take(block, "nested_loop"); isArrayOf(loop, Json::value_t::object)) {
        for (Json &step : loop) {
            // MariaDB wraps a table that it joins without an index.
            if (Json wrapper = take(step, "block-nl-join"); wrapper.is_object())
                step = std::move(wrapper);
            if (Json table = take(step, "table"); table.is_object())
                node.children.push_back(
                    { .nodeType = "Query Block", .children = { readMySQLTable(std::move(table)) } });
        }
    }
    return node;
}

qsizetype relationCount(const QueryPlanNode &node)
{
    qsizetype count = node.relation.has_value();
    for (const QueryPlanNode &child : node.children)
        count += relationCount(child);
    return count;
}

}

std::optional<QueryPlanNode> parsePostgreSQLPlan(const QString &json)
{
    Json document = parseOrNull(json);
    if (!isArrayOf(document, Json::value_t::object) || document.empty())
        return std::nullopt;
    Json plan = take(document.front(), "Plan");
    return plan.is_object() ? std::optional(readPostgreSQLNode(std::move(plan))) : std::nullopt;
}

std::optional<QueryPlanNode> parseMySQLPlan(const QString &json)
{
    Json document = parseOrNull(json);
    Json block = take(document, "query_block");
    return block.is_object() ? std::optional(readMySQLBlock(std::move(block))) : std::nullopt;
}

bool isWholeMySQLPlan(const QueryPlanNode &root, const QueryPlanResult &plan)
{
    return !root.children.empty() && relationCount(root) == plan.content.count(R"("table_name")");
}

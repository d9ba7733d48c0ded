/*
 * Turns the JSON plans of PostgreSQL, MySQL and MariaDB into one kind of tree. Both readers work
 * by using up the document: `take` moves each known entry out, and what is left becomes `extra`
 * for PostgreSQL or is searched for further steps for the MySQL family. An entry that is absent or
 * has another type leaves its field empty and raises no error. A text in which no plan is found
 * gives `nullopt`.
 */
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
    // A null value has no entries either, so a `take` from the result of an unsuccessful `take`
    // gives null again. The readers rely on this for nested entries.
    const auto found = object.find(key);
    if (found == object.end())
        return {};
    Json value = std::move(*found);
    object.erase(found);
    return value;
}

bool isArrayOf(const Json &value, Json::value_t kind)
{
    // An empty array passes for any kind. Who needs a first item must check for it.
    return value.is_array() && std::ranges::all_of(value, [kind](const Json &item) { return item.type() == kind; });
}

std::optional<QString> asText(const Json &value)
{
    return value.is_string() ? std::optional(value.get<QString>()) : std::nullopt;
}

std::optional<QStringList> asTexts(const Json &value)
{
    // One item of another type makes the whole list empty, so that no shortened sort key is shown
    // as the full one.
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
    // 2^63 is the first double too large for `qint64`, and converting it would be undefined. So
    // 12.7 gives 12, and 1e20 gives the largest `qint64`.
    return std::abs(*number) < 0x1p63 ? value.get<qint64>() : std::numeric_limits<qint64>::max();
}

std::optional<qint64> asWholeNumber(const Json &value)
{
    // A number that `asRowCount` had to change is rejected: 3.5 becomes 3, which differs, and 1e20
    // becomes the limit, which differs too.
    const auto number = asRowCount(value);
    return number && double(*number) == value.get<double>() ? number : std::nullopt;
}

/// In the words of the server's own text: "Parallel Seq Scan", "Finalize GroupAggregate", "Delete".
QString postgreSQLOperationName(const Json &object)
{
    // An absent entry and one that is no text both read as "". The object must really be one,
    // which the callers check before.
    const auto text = [&object](const char *key) { return asText(object.value(key, Json())).value_or(""); };
    // An "Aggregate" with the strategy "Sorted" becomes "GroupAggregate", and with the mode
    // "Finalize" in front "Finalize GroupAggregate". "Hashed" gives "HashAggregate", while "Plain"
    // adds nothing.
    QString name = text("Node Type");
    if (name == "ModifyTable")
        name = text("Operation");
    else if (name == "Aggregate" && !text("Strategy").isEmpty() && text("Strategy") != "Plain")
        name = text("Strategy").replace("Sorted", "Group").replace("Hashed", "Hash") + name;
    if (const QString mode = text("Partial Mode"); mode == "Partial" || mode == "Finalize")
        name.prepend(mode + ' ');
    // Added last so that it stands first, as in "Parallel Seq Scan". The comparison also holds for
    // no value but a true boolean.
    if (object.value("Parallel Aware", Json()) == true)
        name.prepend("Parallel ");
    return name.isEmpty() ? "Unknown" : name;
}

QueryPlanNode readPostgreSQLNode(Json object)
{
    const QString name = postgreSQLOperationName(object);
    // Of the entries that make up the name, just this one is removed. "Strategy", "Partial Mode"
    // and the others stay, and end up in `extra`.
    object.erase("Node Type");
    QueryPlanNode node {
        .nodeType = name,
        .purpose = asText(take(object, "Subplan Name")),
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
    // Zeros for a step that never ran would look like measurements. A plan that was not measured
    // has no loops at all, which is not equal to 0, and its fields are empty anyway.
    if (node.actualLoops == 0) { // it never ran
        for (auto *time : { &node.actualStartupTime, &node.actualTotalTime })
            time->reset();
        node.actualRows.reset();
    }
    // The entry is taken out even if its items are not objects, so it does not turn up in `extra`.
    if (Json plans = take(object, "Plans"); isArrayOf(plans, Json::value_t::object)) {
        for (Json &plan : plans)
            node.children.push_back(readPostgreSQLNode(std::move(plan)));
    }
    object.erase("Schema");
    // This must follow all the calls of `take`, or known properties would appear twice. Texts go
    // in without quotes; other values are written as JSON, such as `true` or a list.
    for (const auto &[key, value] : object.items())
        node.extra[QString::fromStdString(key)] = asText(value).value_or(QString::fromUtf8(jsonBytes(value)));
    return node;
}

/// A measured statement with what its plan leaves out: a trigger can take longer than all the rest.
QueryPlanNode readPostgreSQLStatement(QueryPlanNode plan, Json &document)
{
    const double planning = asDouble(take(document, "Planning Time")).value_or(0);
    const double execution = asDouble(take(document, "Execution Time")).value_or(0);
    // With 0.5 ms of planning and 12 ms of execution the statement shows 12.5 ms. Planning becomes
    // a child beside the plan, so that the parts can be compared with the whole.
    QueryPlanNode statement { .nodeType = "Statement", .actualTotalTime = planning + execution };
    statement.children.push_back({ .nodeType = "Planning", .actualTotalTime = planning });
    statement.children.push_back(std::move(plan));
    // Without triggers `take` gives null, and a loop over null has no rounds.
    for (Json &trigger : take(document, "Triggers")) {
        const auto constraint = asText(take(trigger, "Constraint Name"));
        // Its time is that of all calls, while a step's is that of one loop.
        const qint64 calls = asWholeNumber(take(trigger, "Calls")).value_or(0);
        // A trigger that enforces a constraint is shown under the name of the constraint; others
        // go by their own.
        statement.children.push_back({ .nodeType = constraint ? "Foreign Key" : "Trigger",
                                       .relation = asText(take(trigger, "Relation")),
                                       .alias = constraint ? constraint : asText(take(trigger, "Trigger Name")),
                                       .actualTotalTime = asDouble(take(trigger, "Time")),
                                       .extra = { { "Calls", QString::number(calls) } } });
    }
    // Present only if the server compiled something for the statement. Of its timing just the
    // total is kept.
    if (Json compilation = take(document, "JIT"); compilation.is_object()) {
        Json timing = take(compilation, "Timing");
        statement.children.push_back({ .nodeType = "JIT", .actualTotalTime = asDouble(take(timing, "Total")) });
    }
    return statement;
}

std::optional<double> readMySQLCost(Json &object)
{
    // The whole of "cost_info" is removed, even if it has no "query_cost". The cost is expected as
    // a text, such as "1.20"; a cost in any other form stays empty.
    Json costs = take(object, "cost_info");
    const Json cost = take(costs, "query_cost");
    return cost.is_string() ? parseDouble(cost.get_ref<const std::string &>()) : std::nullopt;
}

/// "temporary_table" becomes "Temporary Table".
QString mySQLOperationName(const std::string &key)
{
    // Only the first letter of each word changes; the rest keeps its case.
    QStringList words = QString::fromStdString(key).split('_');
    for (QString &word : words)
        word = word.left(1).toUpper() + word.mid(1);
    return words.join(' ');
}

void addMySQLSteps(QueryPlanNode &node, Json &object);

/// What MariaDB has measured. Its times are those of all loops together.
void readMeasures(QueryPlanNode &node, Json &object)
{
    node.actualLoops = asWholeNumber(take(object, "r_loops"));
    node.actualRows = asRowCount(take(object, "r_rows"));
    std::optional<double> time = asDouble(take(object, "r_total_time_ms"));
    // Where the time for the table is given apart, it takes the place of the total, together with
    // the other time if there is any.
    if (const auto reading = asDouble(take(object, "r_table_time_ms")))
        time = *reading + asDouble(take(object, "r_other_time_ms")).value_or(0);
    // 30 ms over 3 loops are shown as 10 ms, the time of one loop, as in PostgreSQL's plans. An
    // absent number of loops compares as less than 0, so neither that nor zero loops leads to a
    // division.
    if (time && node.actualLoops > 0)
        node.actualTotalTime = *time / double(*node.actualLoops);
}

QueryPlanNode readMySQLTable(Json &table)
{
    // Without a table there is but a message, such as "Impossible WHERE".
    const QString message = asText(take(table, "message")).value_or("Unknown");
    // The estimate of rows has different names: MySQL says "rows_examined_per_scan", MariaDB
    // "rows".
    QueryPlanNode node {
        .nodeType = asText(take(table, "access_type")).value_or(message),
        .relation = asText(take(table, "table_name")),
        .totalCost = readMySQLCost(table),
        .planRows
        = asRowCount(take(table, table.contains("rows_examined_per_scan") ? "rows_examined_per_scan" : "rows")),
        .filter = asText(take(table, "attached_condition")),
        .indexName = asText(take(table, "key")),
    };
    readMeasures(node, table);
    // Comes after the table's own entries are taken. What is left may hold further tables, such as
    // those of a subquery that fills this one, and they become its children.
    addMySQLSteps(node, table);
    return node;
}

QueryPlanNode readMySQLOperation(const QString &name, Json &value)
{
    QueryPlanNode node { .nodeType = name };
    // A plain value, such as a number or a text, matches neither branch and gives a node without
    // children, which `addMySQLSteps` then drops.
    if (value.is_object()) {
        node.relation = asText(take(value, "table_name"));
        node.totalCost = readMySQLCost(value);
        // The key comes as one text, and the list gets it as its single item.
        if (const auto key = asText(take(value, "sort_key")))
            node.sortKey = QStringList(*key);
        readMeasures(node, value);
        addMySQLSteps(node, value);
    } else if (isArrayOf(value, Json::value_t::object)) {
        // The items get no nodes of their own; their steps all become children of this one.
        for (Json &item : value)
            addMySQLSteps(node, item);
    }
    return node;
}

/// The servers nest tables in sorts, groupings, subqueries and much else, and each version adds to that. So every
/// entry that holds a table somewhere is a step.
void addMySQLSteps(QueryPlanNode &node, Json &object)
{
    // This is what decides whether an entry is a step: `"select_id": 1` or a list of column names
    // yields no children and is left out.
    const auto addUnlessEmpty = [&node](QueryPlanNode step) {
        if (!step.children.empty())
            node.children.push_back(std::move(step));
    };
    // The readers change the values in place. They take entries out of `value` and not out of
    // `object`, so this loop stays valid.
    for (auto &[key, value] : object.items()) {
        if (key == "table" && value.is_object()) {
            node.children.push_back(readMySQLTable(value));
        } else if (key == "nested_loop" && isArrayOf(value, Json::value_t::object)) {
            // The tables of a join become siblings in the order of the array, without a node for
            // the join itself.
            for (Json &step : value)
                addMySQLSteps(node, step);
        } else if (key == "block-nl-join" && value.is_object()) {
            addMySQLSteps(node, value); // MariaDB wraps a table that it joins without an index.
        } else {
            // Here the recursion goes down: "ordering_operation" becomes the step "Ordering
            // Operation", with the tables found below it as children.
            addUnlessEmpty(readMySQLOperation(mySQLOperationName(key), value));
        }
    }
}

}

std::optional<QueryPlanNode> parsePostgreSQLPlan(const QString &json)
{
    Json document = parseOrNull(json);
    // Null, for a text that is not JSON, fails the first test. An empty array passes it, so it is
    // tested before `front` is called.
    if (!isArrayOf(document, Json::value_t::object) || document.empty())
        return std::nullopt;
    Json plan = take(document.front(), "Plan");
    if (!plan.is_object())
        return std::nullopt;
    QueryPlanNode root = readPostgreSQLNode(std::move(plan));
    // PostgreSQL gives this time only if the statement was really run. A mere estimate keeps the
    // plan's own top node as its root.
    return document.front().contains("Execution Time") ? readPostgreSQLStatement(std::move(root), document.front())
                                                       : root;
}

std::optional<QueryPlanNode> parseMySQLPlan(const QString &json)
{
    Json document = parseOrNull(json);
    // If the text was not JSON, the document is null, `take` gives null as well, and the test
    // below covers both cases.
    Json block = take(document, "query_block");
    if (!block.is_object())
        return std::nullopt;
    QueryPlanNode root = readMySQLOperation("Query Block", block);
    // A block in which no table entry was found says nothing about steps: `{"query_block":
    // {"select_id": 1}}` gives `nullopt`.
    return root.children.empty() ? std::nullopt : std::optional(std::move(root));
}

#include "inspectors/plan/PlanDescription.h"

#include "engines/mongo/MongoExplainPlan.h"
#include "model/engine/QueryPlanReaders.h"
#include "platform/text/CountText.h"

#include <QLocale>

namespace {

QString countText(std::optional<qint64> count) { return count ? groupedDigits(*count) : ""; }

QString decimalText(std::optional<double> number, int decimals)
{
    return number ? QLocale(QLocale::English).toString(*number, 'f', decimals) : "";
}

QString costText(std::optional<double> cost) { return decimalText(cost, 2); }

QString timeText(std::optional<double> milliseconds) { return decimalText(milliseconds, 3); }

}

std::optional<QueryPlanNode> parsePlan(const QueryPlanResult &plan, DatabaseType databaseType)
{
    if (plan.kind != QueryPlanResult::Kind::json)
        return std::nullopt;
    switch (databaseType) {
    case DatabaseType::postgresql: return parsePostgreSQLPlan(plan.content);
    case DatabaseType::mysql: return parseMySQLPlan(plan.content);
    case DatabaseType::mongodb: return parseMongoExplainPlan(plan.content);
    case DatabaseType::sqlite: return std::nullopt;
    }
    Q_UNREACHABLE();
}

QString planNodeTitle(const QueryPlanNode &node)
{
    QString title = node.purpose ? *node.purpose + ": " + node.nodeType : node.nodeType;
    if (node.relation)
        title += " on " + *node.relation;
    if (node.alias && node.alias != node.relation)
        title += ' ' + *node.alias;
    if (node.indexName)
        title += " using " + *node.indexName;
    return title;
}

namespace {

struct Costliest {
    const QueryPlanNode *node = nullptr;
    double time = 0;
    /// What of a CTE Scan's time is that of its CTE.
    QHash<const QueryPlanNode *, double> readTimes {};
};

/// Times are the average of a node's loops, and below a Gather each of the processes counts as one.
double wholeTime(const QueryPlanNode &node, double processes)
{
    return node.actualTotalTime.value_or(0) * double(node.actualLoops.value_or(1)) / processes;
}

bool isCTE(const QueryPlanNode &node) { return node.purpose && node.purpose->startsWith("CTE "); }

void findCTEs(const QueryPlanNode &node, QHash<QString, double> &times, QList<const QueryPlanNode *> &scans)
{
    if (isCTE(node))
        times[node.purpose->section(' ', 1)] += wholeTime(node, 1);
    if (node.nodeType == "CTE Scan")
        scans << &node;
    for (const QueryPlanNode &child : node.children)
        findCTEs(child, times, scans);
}

/// A CTE runs while a scan asks for its rows. The others find them ready, so the longest scan holds its time.
QHash<const QueryPlanNode *, double> readTimesOfScans(const QueryPlanNode &root)
{
    QHash<QString, double> times;
    QList<const QueryPlanNode *> scans;
    findCTEs(root, times, scans);
    std::ranges::stable_sort(scans, std::greater(), [](const QueryPlanNode *scan) { return wholeTime(*scan, 1); });
    QHash<const QueryPlanNode *, double> readTimes;
    for (const QueryPlanNode *scan : std::as_const(scans)) {
        double &rest = times[scan->extra.value("CTE Name")];
        readTimes[scan] = std::min(rest, wholeTime(*scan, 1));
        rest -= readTimes[scan];
    }
    return readTimes;
}

/// An InitPlan or a trigger runs within one of the steps beside it, whose time then holds theirs too. Nothing says which
/// step that is. But all of them together exceed the node above by that time, and it fits best into the shortest
/// step that has room for it. `lent` is what of the node's time belongs elsewhere.
void findCostliest(const QueryPlanNode &node, double processes, double lent, Costliest &found)
{
    const double processesBelow = processes + node.extra.value("Workers Launched").toDouble();
    double ownTime = wholeTime(node, processes) - found.readTimes.value(&node);
    for (const QueryPlanNode &child : node.children) {
        if (!isCTE(child))
            ownTime -= wholeTime(child, processesBelow);
    }
    const double lentBelow = lent + std::max(0.0, -ownTime);

    const QueryPlanNode *host = nullptr;
    for (const QueryPlanNode &child : node.children) {
        const bool isStep = child.totalCost && !child.purpose;
        const double time = wholeTime(child, processesBelow);
        if (isStep && time >= lentBelow && (!host || time < wholeTime(*host, processesBelow)))
            host = &child;
    }
    for (const QueryPlanNode &child : node.children)
        findCostliest(child, processesBelow, &child == host ? lentBelow : 0, found);
    if (!host)
        ownTime -= lent;
    if (ownTime > found.time) {
        found.node = &node;
        found.time = ownTime;
    }
}

}

/// MariaDB counts what it materializes apart from the step that reads it, and then has no time for what lies between.
static bool isMeasuredThroughout(const QueryPlanNode &node)
{
    return std::ranges::all_of(node.children, [&node](const QueryPlanNode &child) {
        return (node.actualTotalTime || !child.actualTotalTime) && isMeasuredThroughout(child);
    });
}

const QueryPlanNode *costliestStep(const QueryPlanNode &root)
{
    if (!isMeasuredThroughout(root))
        return nullptr;
    Costliest found { .readTimes = readTimesOfScans(root) };
    findCostliest(root, 1, 0, found);
    return found.node;
}

const QList<PlanColumn> &planColumns()
{
    static const QList<PlanColumn> columns {
        { "Cost", [](const QueryPlanNode &node) { return costText(node.totalCost); } },
        { "Rows", [](const QueryPlanNode &node) { return countText(node.planRows); } },
        { "Actual Rows", [](const QueryPlanNode &node) { return countText(node.actualRows); } },
        { "Time (ms)", [](const QueryPlanNode &node) { return timeText(node.actualTotalTime); } },
        { "Loops", [](const QueryPlanNode &node) { return countText(node.actualLoops); } },
        { "Docs Examined", [](const QueryPlanNode &node) { return countText(node.docsExamined); } },
        { "Keys Examined", [](const QueryPlanNode &node) { return countText(node.keysExamined); } },
    };
    return columns;
}

JSONRenderedDocument planNodeDetails(const QueryPlanNode &node)
{
    QList<std::pair<QString, QString>> fields {
        { "Operation", node.nodeType },
        { "Purpose", node.purpose.value_or("") },
        { "Relation", node.relation.value_or("") },
        { "Alias", node.alias.value_or("") },
        { "Index", node.indexName.value_or("") },
        { "Key Pattern", node.keyPattern.value_or("") },
        { "Index Condition", node.indexCond.value_or("") },
        { "Join Type", node.joinType.value_or("") },
        { "Hash Condition", node.hashCond.value_or("") },
        { "Filter", node.filter.value_or("") },
        { "Sort Key", node.sortKey.value_or(QStringList()).join(", ") },
        { "Startup Cost", costText(node.startupCost) },
        { "Startup Time (ms)", timeText(node.actualStartupTime) },
    };
    for (const PlanColumn &column : planColumns())
        fields.append({ column.title, column.text(node) });
    fields.append({ "Row Width", countText(node.planWidth) });
    fields.append(QList<std::pair<QString, QString>>(node.extra.keyValueBegin(), node.extra.keyValueEnd()));
    fields.removeIf([](const auto &field) { return field.second.isEmpty(); });

    qsizetype nameWidth = 0;
    for (const auto &[name, value] : fields)
        nameWidth = std::max(nameWidth, name.size());
    JSONRenderedDocument details;
    for (const auto &[name, value] : fields) {
        details.append(name.leftJustified(nameWidth + 2), JSONToken::Kind::punctuation);
        details.text += value + '\n';
    }
    details.text.chop(1);
    return details;
}

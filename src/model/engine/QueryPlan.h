#pragma once

#include <QMap>
#include <QStringList>
#include <optional>
#include <vector>

/// A plan as the engine gave it.
struct QueryPlanResult {
    enum class Kind { json, text };

    Kind kind = Kind::text;
    QString content;

    bool operator==(const QueryPlanResult &) const = default;
};

/// One node of a plan tree, whatever the engine. Times are in milliseconds.
struct QueryPlanNode {
    QString nodeType;
    /// What its result is for, where that is no step of the node above: "CTE totals", "SubPlan 1".
    std::optional<QString> purpose;
    std::optional<QString> relation;
    std::optional<QString> alias;
    std::optional<double> startupCost;
    std::optional<double> totalCost;
    std::optional<qint64> planRows;
    std::optional<qint64> planWidth;
    std::optional<double> actualStartupTime;
    std::optional<double> actualTotalTime;
    std::optional<qint64> actualRows;
    std::optional<qint64> actualLoops;
    std::optional<QString> filter;
    std::optional<QString> joinType;
    std::optional<QString> hashCond;
    std::optional<QString> indexCond;
    std::optional<QString> indexName;
    std::optional<QStringList> sortKey;
    std::optional<qint64> docsExamined;
    std::optional<qint64> keysExamined;
    std::optional<QString> keyPattern;
    std::vector<QueryPlanNode> children;
    /// The remaining properties, each as text.
    QMap<QString, QString> extra;

    bool operator==(const QueryPlanNode &) const = default;
};

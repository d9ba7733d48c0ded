#pragma once

#include "model/cell/ChartConfig.h"

#include <optional>

struct AIChartSpec {
    ChartType type = ChartType::bar;
    std::optional<QString> title;
    QString xColumn;
    QString yColumn;

    bool operator==(const AIChartSpec &) const = default;
};

/// The answer to a wish for a chart: a query, and how to draw its real rows.
struct AIChartEnvelope {
    QString sql;
    AIChartSpec chart;

    /// Nothing unless the whole answer is that JSON object, bare or in a "json" fence.
    static std::optional<AIChartEnvelope> parse(const QString &text);
};

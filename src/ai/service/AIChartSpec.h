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

    /// Finds the JSON object in an answer, bare or in a fence, whatever is said around it.
    static std::optional<AIChartEnvelope> parse(const QString &text);
    /// What is said around the object, which may still be growing.
    static QString textBeside(const QString &text);
    /// The object.
    QString text() const;
};

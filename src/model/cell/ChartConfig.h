#pragma once

#include "platform/RawValue.h"

struct CellResult;

enum class ChartType { bar, line, pie };
constexpr auto rawValues(ChartType) { return std::array { "bar", "line", "pie" }; }

struct ChartPoint {
    QString label;
    double value = 0;

    bool operator==(const ChartPoint &) const = default;
};

/// Whether a chart can draw the column: some value in the rows that it takes is a number or a truth value.
bool holdsNumbers(const CellResult &result, int column);

struct ChartConfig {
    ChartType type = ChartType::bar;
    QString xColumn;
    QString yColumn;

    /// One for each of the first thousand rows; none where the result has not both columns. What is no number counts
    /// as 0.
    QList<ChartPoint> points(const CellResult &result) const;

    bool operator==(const ChartConfig &) const = default;
};

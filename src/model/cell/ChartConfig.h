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

struct ChartConfig {
    ChartType type = ChartType::bar;
    QString xColumn;
    QString yColumn;

    /// One for each of the first thousand rows. What is no number counts as 0; a missing column gives empty labels, or
    /// zeros.
    QList<ChartPoint> points(const CellResult &result) const;

    bool operator==(const ChartConfig &) const = default;
};

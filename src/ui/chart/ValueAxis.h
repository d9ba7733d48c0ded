#pragma once

#include "model/cell/ChartConfig.h"

/// The scale of a chart: round steps that cover zero and all values, which are finite or no number.
class ValueAxis {
public:
    explicit ValueAxis(const QList<ChartPoint> &points);

    /// Ascending; at least two.
    QList<ChartPoint> ticks() const;
    /// 0 at the lowest tick, 1 at the highest. What is no number lies at zero.
    double shareOf(double value) const;

private:
    double m_step = 1;
    // In steps.
    int m_lowest = 0;
    int m_highest = 1;
};

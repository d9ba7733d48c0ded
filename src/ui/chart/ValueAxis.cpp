#include "ui/chart/ValueAxis.h"

#include <QLocale>
#include <cmath>

static constexpr int mostSteps = 5;

ValueAxis::ValueAxis(const QList<ChartPoint> &points)
{
    double lowest = 0;
    double highest = 0;
    for (const ChartPoint &point : points) {
        lowest = std::min(lowest, point.value);
        highest = std::max(highest, point.value);
    }
    const double smallestStep = highest / mostSteps - lowest / mostSteps;
    if (!std::isnormal(smallestStep))
        return;
    const double power = std::pow(10, std::floor(std::log10(smallestStep)));
    for (const double factor : { 1, 2, 5, 10 }) {
        m_step = factor * power;
        if (m_step >= smallestStep)
            break;
    }
    m_lowest = int(std::floor(lowest / m_step));
    m_highest = int(std::ceil(highest / m_step));
}

QList<ChartPoint> ValueAxis::ticks() const
{
    QList<ChartPoint> ticks;
    for (int steps = m_lowest; steps <= m_highest; ++steps)
        ticks.append({ QLocale(QLocale::English).toString(steps * m_step, 'g', 12), steps * m_step });
    return ticks;
}

double ValueAxis::shareOf(double value) const
{
    const double steps = std::isnan(value) ? 0 : value / m_step;
    return std::clamp((steps - m_lowest) / (m_highest - m_lowest), 0.0, 1.0);
}

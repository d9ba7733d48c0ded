#pragma once

#include "model/cell/ChartConfig.h"

#include <QWidget>

/// A bar, line or pie chart of a result, as wide as it is given room. It paints no ground of its own.
class NotebookChartView final : public QWidget {
    Q_OBJECT
public:
    NotebookChartView(const ChartConfig &config, const CellResult &result, QWidget *parent = nullptr);

    const ChartConfig &config() const { return m_config; }
    const QList<ChartPoint> &points() const { return m_points; }

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    ChartConfig m_config;
    QList<ChartPoint> m_points;
    /// Says so when not all rows or values are drawn.
    QString m_limitNote;
    /// Stands in place of the drawing when there are no points.
    QString m_emptyNote = "Nothing to draw";
};

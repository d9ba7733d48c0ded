#pragma once

#include "model/cell/ChartConfig.h"

#include <QWidget>

/// Asks for the kind of a chart and its two columns.
class NotebookChartPickerView final : public QWidget {
    Q_OBJECT
public:
    NotebookChartPickerView(const CellResult &result, const std::optional<ChartConfig> &current);

signals:
    /// Nothing when the chart is to go.
    void applied(const std::optional<ChartConfig> &chart);
};

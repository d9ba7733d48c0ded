#pragma once

#include "model/cell/ChartConfig.h"

#include <QWidget>

/// Asks for the kind of a chart and its two columns.
class NotebookChartPickerView final : public QWidget {
    Q_OBJECT
public:
    NotebookChartPickerView(const QStringList &columns, const std::optional<ChartConfig> &current);

signals:
    void applied(const ChartConfig &chart);
};

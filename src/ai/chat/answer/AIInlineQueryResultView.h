#pragma once

#include "ai/service/AIChartSpec.h"
#include "model/cell/CellResult.h"

#include <QWidget>

/// Nothing when a column is missing, or the y column holds no number.
std::optional<ChartConfig> resolveChart(const AIChartSpec &spec, const CellResult &result);

/// The rows of a query that ran in the chat, their count, and the chart that the answer asked for.
class AIInlineQueryResultView final : public QWidget {
    Q_OBJECT
public:
    AIInlineQueryResultView(const CellResult &result, const std::optional<AIChartSpec> &chart);
};

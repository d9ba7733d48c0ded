#include "model/cell/ChartConfig.h"

#include "model/cell/CellResult.h"
#include "platform/text/NumberText.h"

static constexpr qsizetype mostPoints = 1000;

static double numberOf(const CellValue &value)
{
    if (value.kind() == CellValue::Kind::bool_)
        return value.displayText() == "true";
    return parseDouble(value.displayText().toStdString()).value_or(0);
}

QList<ChartPoint> ChartConfig::points(const CellResult &result) const
{
    const int x = int(result.columns.indexOf(xColumn));
    const int y = int(result.columns.indexOf(yColumn));
    QList<ChartPoint> points;
    for (qsizetype row = 0; row < std::min(mostPoints, result.rows->count()); ++row) {
        points.append(
            { x < 0 ? QString() : result.value(row, x).displayText(), y < 0 ? 0 : numberOf(result.value(row, y)) });
    }
    return points;
}

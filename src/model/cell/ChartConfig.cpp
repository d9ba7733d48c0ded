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
    if (x < 0 || y < 0)
        return {};
    QList<ChartPoint> points;
    for (qsizetype row = 0; row < std::min(mostPoints, result.rows->count()); ++row)
        points.append({ result.value(row, x).displayText(), numberOf(result.value(row, y)) });
    return points;
}

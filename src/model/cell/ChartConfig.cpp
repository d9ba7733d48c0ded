/*
 * Picks two columns of a result by name and turns its first rows into labelled points for a chart.
 */
#include "model/cell/ChartConfig.h"

#include "model/cell/CellResult.h"
#include "platform/text/NumberText.h"

static constexpr qsizetype mostPoints = 1000;

static std::optional<double> numberOf(const CellValue &value)
{
    // A truth value counts as 1 or 0. Otherwise the text alone decides, whatever the kind.
    if (value.kind() == CellValue::Kind::bool_)
        return value.displayText() == "true";
    return parseWrittenNumber(value.displayText());
}

bool holdsNumbers(const CellResult &result, int column)
{
    // A number that first appears in row 1001 goes unseen, as points would not draw it either.
    for (qsizetype row = 0; row < std::min(mostPoints, result.rows->count()); ++row) {
        if (numberOf(result.value(row, column)))
            return true;
    }
    return false;
}

QList<ChartPoint> ChartConfig::points(const CellResult &result) const
{
    // Of two columns with one name, the first is taken.
    const int x = int(result.columns.indexOf(xColumn));
    const int y = int(result.columns.indexOf(yColumn));
    if (x < 0 || y < 0)
        return {};
    QList<ChartPoint> points;
    for (qsizetype row = 0; row < std::min(mostPoints, result.rows->count()); ++row)
        points.append({ result.value(row, x).displayText(), numberOf(result.value(row, y)).value_or(0) });
    return points;
}

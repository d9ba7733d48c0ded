/*
 * Checks how database values are shown in a cell, how a query result is kept as a CellResult and
 * turned back for the grid, and how two of its columns become the points of a chart.
 */
#include "model/cell/CellResult.h"

#include "model/cell/ChartConfig.h"
#include "support/Testing.h"

#include <cmath>

using Value = DatabaseValue;

TEST(CellValue, ShowsEachKindOfValue)
{
    using enum CellValue::Kind;
    // 9007199254740993 is 2^53 + 1, which a double cannot hold, so integers must not pass through
    // one. -2^63 still fits a 64-bit integer and is written in full, while 2^63 does not and gets
    // an exponent. A null and the text NULL look alike and differ only in kind. Dates are shown in
    // UTC, and binary data as Base64.
    const std::tuple<Value, CellValue::Kind, const char *> cases[] {
        { Value::null(), null, "NULL" },
        { Value::text("NULL"), string, "NULL" },
        { Value::boolean(false), bool_, "false" },
        { Value::integer(9'007'199'254'740'993), number, "9007199254740993" },
        { Value::double_(3), number, "3" },
        { Value::double_(-0.0), number, "0" },
        { Value::double_(2.5), number, "2.5" },
        { Value::double_(-0x1p63), number, "-9223372036854775808" },
        { Value::double_(0x1p63), number, "9.223372036854776e+18" },
        { Value::double_(NAN), number, "nan" },
        { Value::date(*parseISO8601("2026-01-31T10:05:00+01:00")), string, "2026-01-31T09:05:00Z" },
        { Value::data("\xFF\x01"), string, "/wE=" },
        { Value::json("[1]"), string, "[1]" },
    };
    for (const auto &[value, kind, text] : cases) {
        EXPECT_EQ(CellValue(value).displayText(), text);
        EXPECT_EQ(CellValue(value).kind(), kind) << text;
    }
}

TEST(CellResult, GoesBackToTheGridWithoutCopyingRows)
{
    QueryResult result = QueryResult::fromValues({ { "a", "int4" }, { "b", "text" } }, { { Value::integer(1) } });
    result.executionTime = 0.0129;
    CellResult kept = CellResult::from(result);
    // 0.0129 seconds are 12.9 milliseconds, and the fraction is cut off, not rounded.
    EXPECT_EQ(kept.duration, 12);

    // Leaves fewer types than columns. The column without one must come back as unknown and not be
    // dropped.
    kept.columnTypes.removeLast();
    const QueryResult shown = kept.toQueryResult();
    EXPECT_EQ(shown.rows, result.rows);
    EXPECT_EQ(shown.columns, (QList<ColumnInfo> { { "a", "int4", 0 }, { "b", "unknown", 1 } }));
}

TEST(ChartPoints, TakeWhatIsNoNumberForZeroAndEndAfterAThousandRows)
{
    QList<QList<Value>> rows;
    for (const Value &y : { Value::text("12"), Value::text("+3.5e2"), Value::text(" 7"), Value::text("true"),
                            Value::boolean(true), Value::null(), Value::double_(-2.5), Value::text("-$3,094.78"),
                            Value::text("1.234.567,8 €"), Value::text("2024-05-01"), Value::text("01.02.2024") })
        rows.append({ Value::double_(3), y });
    // Adds empty rows after the eleven real ones, so that there are more than the 1000 that a
    // chart takes.
    rows.resize(1500);
    const auto result = CellResult::from(QueryResult::fromValues({ { "x" }, { "y" } }, rows));

    const auto points = ChartConfig { ChartType::bar, "x", "y" }.points(result);
    ASSERT_EQ(points.size(), 1000);
    EXPECT_EQ(points[0], (ChartPoint { "3", 12 }));
    QList<double> values;
    for (const ChartPoint &point : points.first(11))
        values << point.value;
    // The text true counts as 0 but the boolean as 1. Currency signs and both styles of grouping
    // are understood: 1.234.567,8 is 1234567.8. Dates give 0, although they begin with digits.
    EXPECT_EQ(values, (QList<double> { 12, 350, 7, 0, 1, 0, -2.5, -3094.78, 1234567.8, 0, 0 }));
    // Column names are matched by case, and one that is not found leaves the chart without points.
    for (const ChartConfig &chart :
         { ChartConfig { .xColumn = "x", .yColumn = "Y" }, { .xColumn = "X", .yColumn = "y" } })
        EXPECT_TRUE(chart.points(result).isEmpty());
}

#include "model/cell/CellResult.h"
#include "support/Testing.h"
#include "ui/look/DesignTokens.h"
#include "ui/chart/NotebookChartView.h"
#include "ui/chart/ValueAxis.h"

#include <cmath>

static CellResult resultOf(const QList<double> &values)
{
    QList<QList<DatabaseValue>> rows;
    for (const double value : values)
        rows.append({ DatabaseValue::text(QString("Town %1").arg(rows.size() + 1)), DatabaseValue::double_(value) });
    return CellResult::from(QueryResult::fromValues({ { "town" }, { "total" } }, rows));
}

TEST(Chart, ScalesInRoundStepsThatIncludeZero)
{
    const std::pair<QList<double>, const char *> cases[] {
        { { 3, 4321 }, "0 1,000 2,000 3,000 4,000 5,000" },
        { { -0.25, 0.1 }, "-0.3 -0.2 -0.1 0 0.1" },
        { { NAN, 4 }, "0 1 2 3 4" },
        { { 0, 5e-324 }, "0 1" },
    };
    for (const auto &[values, expected] : cases) {
        QStringList labels;
        for (const ChartPoint &tick :
             ValueAxis(ChartConfig { .xColumn = "town", .yColumn = "total" }.points(resultOf(values))).ticks())
            labels.append(tick.label);
        EXPECT_EQ(labels.join(' '), expected);
    }
}

TEST(Chart, GivesEachSectorItsShareOfTheRing)
{
    NotebookChartView chart({ ChartType::pie, "town", "total" }, resultOf({ 30, -5, 0, NAN, 10 }));
    EXPECT_EQ(chart.accessibleDescription(), "Without values below 0");
    chart.resize(600, chart.height());
    const QImage picture = chart.grab().toImage();
    const auto pixelsOf = [&picture](QColor color) {
        double count = 0;
        for (int index = 0; index < picture.width() * picture.height(); ++index)
            count += picture.pixel(index % picture.width(), index / picture.width()) == color.rgb();
        return count;
    };
    EXPECT_NEAR(pixelsOf(DesignTokens::Color::systemBlue) / pixelsOf(DesignTokens::Color::systemGreen), 3, 0.1);
    EXPECT_EQ(pixelsOf(DesignTokens::Color::systemOrange), 0);
}

TEST(Chart, LeavesOutWhatIsInfiniteAndSaysSo)
{
    for (const ChartType type : allCases<ChartType>()) {
        NotebookChartView chart({ type, "town", "total" }, resultOf({ 3, INFINITY, 4, -INFINITY }));
        EXPECT_EQ(chart.accessibleDescription(), "Without infinite values");
        EXPECT_EQ(chart.points().size(), 2);
    }
}

TEST(Chart, ShowsItselfWhereThereIsLittleRoomAndSaysWhatItLeavesOut)
{
    for (const ChartType type : allCases<ChartType>()) {
        const ChartConfig config { type, "town", "total" };
        NotebookChartView chart(config, resultOf(QList<double>(1500, 2)));
        EXPECT_EQ(chart.accessibleDescription(), "First 1,000 of 1,500 rows");
        NotebookChartView small(config, resultOf({ 1, 2 }));
        NotebookChartView empty(config, resultOf({}));
        for (NotebookChartView *view : { &small, &empty })
            view->resize(120, view->height());
        EXPECT_NE(small.grab().toImage(), empty.grab().toImage());
        EXPECT_EQ(small.accessibleDescription(), "");
        savePictures(&small, "chart-small-" + rawValue(type));
    }
}

TEST(Chart, SaysWhichColumnAChangedQueryNoLongerGives)
{
    NotebookChartView chart({ ChartType::line, "town", "sum" }, resultOf({ 3, 4 }));
    EXPECT_EQ(chart.accessibleDescription(), "The result has no column “sum”");
    savePictures(&chart, "chart-missing-column");
    EXPECT_EQ(NotebookChartView({ ChartType::line, "total", "town" }, resultOf({ 3 })).accessibleDescription(),
              "The column “town” holds no numbers");
}

TEST(Chart, PaintsExtremeValuesWithoutUndefinedArithmetic)
{
    for (const ChartType type : allCases<ChartType>()) {
        NotebookChartView empty({ type, "town", "total" }, resultOf({}));
        for (const QList<double> &values : { QList<double> { NAN, -INFINITY, 1 }, { 1.7e308, -1.7e308, 1.7e308 } }) {
            NotebookChartView chart({ type, "town", "total" }, resultOf(values));
            EXPECT_NE(chart.grab().toImage(), empty.grab().toImage());
        }
    }
}

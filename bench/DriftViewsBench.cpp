// The drift tab with a project that differs from its database in 500 tables.

#include "Frames.h"
#include "drift/views/DriftContentView.h"
#include "support/TestRun.h"
#include "support/Widgets.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QScrollArea>
#include <QScrollBar>

static DriftViewState stateWith(int tableCount)
{
    DriftResult result { .ormName = "Rails", .resolveCommand = { "rails db:migrate" }, .totalDBTables = tableCount };
    for (int table = 0; table < tableCount; ++table) {
        for (const char *column : { "name", "price", "created_at" }) {
            result.items << DriftItem { .tableName = "table_" + QString::number(table),
                                        .objectType = DriftObjectType::column,
                                        .objectName = column,
                                        .status = DriftStatus::missingInDB };
        }
    }
    return { .result = result };
}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);

    printHeading("500 cards of the drift tab in 1280 × 800");
    DriftContentView view;
    showAndActivate(&view, 1280, 800);
    const DriftViewState state = stateWith(500);
    const auto show = [&] { return untilPainted([&] { view.setState(state); }); };
    const auto showAnew = [&] {
        untilPainted([&] { view.setState({}); });
        return show();
    };
    const QList<double> times = mediansInTurn({ showAnew, show });
    printFigure("Showing", times[0], "ms", Aim::atMost, 200);
    printFigure("Showing the next result in them", times[1], "ms");
    QScrollBar *bar = view.findChild<QScrollArea *>()->verticalScrollBar();
    measureFrames("Scrolling", [bar](int frame) { bar->setValue(frame * 60); });
}

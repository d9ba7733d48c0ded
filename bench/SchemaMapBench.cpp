// The schema map with 300 collections of 20 fields: how soon it is there, and its frames. The reference is the same
// map with a label for each line.

#include "Frames.h"
#include "support/TestRun.h"
#include "support/Widgets.h"
#include "tabcontent/mongo/SchemaMapCanvasView.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QGridLayout>
#include <QLabel>
#include <QScrollBar>

using Groups = QList<SchemaMapLayout::Group>;

static Groups makeGroups(int databaseCount)
{
    QList<TableInfo> collections;
    for (int number = 0; number < 300; ++number) {
        TableInfo collection { QString("collection_%1").arg(number), QString("db_%1").arg(number % databaseCount) };
        for (int field = 0; field < 20; ++field)
            collection.columns.append({ QString("field_%1_%2").arg(number).arg(field), "string" });
        collections.append(collection);
    }
    return SchemaMapLayout::groups(collections);
}

static QWidget *makeLabelMap(const Groups &groups)
{
    auto *content = new QWidget;
    auto *grid = new QGridLayout(content);
    for (int row = 0; row < groups.size(); ++row) {
        for (int column = 0; column < groups[row].collections.size(); ++column) {
            auto *card = new QWidget;
            card->setFixedWidth(220);
            auto *lines = new QVBoxLayout(card);
            for (const ColumnDefinition &field : groups[row].collections[column].columns.first(14))
                lines->addWidget(new QLabel(field.name + "  " + field.dataType));
            grid->addWidget(card, row, column);
        }
    }
    return content;
}

/// Each frame shows cards that have not been drawn before, for as long as there are any.
static void jumpByAScreen(QScrollArea &area, int frame)
{
    QScrollBar *across = area.horizontalScrollBar();
    QScrollBar *down = area.verticalScrollBar();
    const int screensAcross = across->maximum() / across->pageStep() + 1;
    const int screensDown = down->maximum() / down->pageStep() + 1;
    across->setValue(frame % screensAcross * across->pageStep());
    down->setValue(frame / screensAcross % screensDown * down->pageStep());
}

static void measure(int databaseCount)
{
    printHeading(QString("300 collections in %1 database(s), 1920 × 1080").arg(databaseCount));
    const Groups groups = makeGroups(databaseCount);
    SchemaMapCanvasView map;
    showAndActivate(&map, 1920, 1080);
    printFigure("Building and showing", untilPainted([&] { map.setGroups(groups); }), "ms", Aim::atMost, 200);
    measureFrames("Jumping by a screen", [&](int frame) { jumpByAScreen(map, frame); });
    measureFrames("Scrolling", [&](int frame) {
        map.horizontalScrollBar()->setValue(20 * frame);
        map.verticalScrollBar()->setValue(20 * frame);
    });
    measureFrames("Resizing the window", [&](int frame) { map.resize(1920 - 4 * frame, 1080); });

    QScrollArea reference;
    showAndActivate(&reference, 1920, 1080);
    printFigure("Reference: building and showing", untilPainted([&] { reference.setWidget(makeLabelMap(groups)); }),
                "ms");
    printFigure("Reference: one jump by a screen", untilPainted([&] { jumpByAScreen(reference, 1); }), "ms");
}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);
    measure(1);
    measure(15);
}

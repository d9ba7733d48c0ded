// The inspectors under load: a diagram of 200 tables zoomed and dragged, large JSON values, a large geometry.

#include "Frames.h"
#include "inspectors/CellInspector.h"
#include "inspectors/diagram/DiagramView.h"
#include "inspectors/map/MapView.h"
#include "support/SampleSchema.h"
#include "support/TestRun.h"
#include "support/Widgets.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QThreadPool>
#include <cmath>

/// To and fro, turning every so many frames.
static int direction(int frame, int turn) { return frame / turn % 2 ? -1 : 1; }

static void measureDragging(const QString &name, QWidget *view)
{
    const QPoint middle = view->rect().center();
    measureFrames(name, [&](int frame) { dragMouse(view, middle, middle + direction(frame, 20) * QPoint(12, 8)); });
}

static void measureDiagram()
{
    printHeading("A diagram of 200 tables in 1280 × 800");
    const SchemaInfo schema = sampleSchema(200);
    DiagramView view;
    showAndActivate(&view, 1280, 800);
    printFigure("Laying out and showing", untilPainted([&] { view.setSchema(schema); }), "ms", Aim::atMost, 200);
    QWidget *viewport = view.viewport();
    measureFrames("Zooming between all and 300 %", [&](int frame) {
        turnWheel(viewport, viewport->rect().center(), direction(frame, 18), Qt::ControlModifier);
    });
    view.fit();
    measureDragging("Dragging with all in view", viewport);
    for (const int percent : { 40, 100 }) {
        view.zoomBy(percent / 100.0 / view.transform().m11());
        measureDragging(QString("Dragging at %1 %").arg(percent), viewport);
    }
}

static void measureJSON()
{
    printHeading("Opening the JSON inspector");
    QWidget window;
    showAndActivate(&window);
    CellInspector inspector(JSONInspectorSurface::sqlTab);
    const auto measure = [&](const QString &name, const QString &json) {
        const auto result = QueryResult::fromValues({ { "data", "json" } }, { { DatabaseValue::json(json) } });
        printFigure(name, untilPainted([&] { inspector.inspect(result, {}, &window, {}); }), "ms");
        QThreadPool::globalInstance()->waitForDone();
        double longestPause = 0;
        for (int round = 0; round < 2000; ++round)
            longestPause = std::max(longestPause, millisecondsOf([] { QCoreApplication::processEvents(); }));
        printFigure("  longest pause while the rest arrives", longestPause, "ms");
        printFigure("  closing", millisecondsOf([] { delete QApplication::activePopupWidget(); }), "ms");
    };
    const QString record = R"({"id":12345,"name":"Ada Lovelace","score":98.5,"tags":["a","b"],"active":true},)";
    for (const int kilobytes : { 10, 1000, 10'000 })
        measure(QString("%1 kB of records").arg(kilobytes),
                '[' + record.repeated(kilobytes * 1000 / record.size()) + "{}]");
    for (const int kilobytes : { 300, 10'000 })
        measure(QString("One string of %1 kB").arg(kilobytes), '"' + QString(kilobytes * 1000, 'A') + '"');
}

static void measureMap()
{
    printHeading("A polygon of 200,000 positions on the map");
    PostGISGeometry ring { PostGISGeometry::Kind::lineString };
    for (int step = 0; step < 200'000; ++step) {
        const double angle = 2 * M_PI * step / 200'000;
        const double radius = 10 + std::sin(40 * angle) + 0.05 * std::sin(9000 * angle);
        ring.coordinates.append({ 10 + radius * std::cos(angle), 48 + radius * std::sin(angle) });
    }
    std::optional<PostGISPopoverContent> content;
    const auto open
        = [&] { content.emplace(PostGISGeometry { PostGISGeometry::Kind::polygon, 4326, {}, { ring } }).show(); };
    printFigure("Opening, the world's outlines included", untilPainted(open), "ms");
    auto *map = content->findChild<MapView *>();
    measureDragging("Dragging", map);
    measureFrames("Zooming", [&](int frame) { turnWheel(map, map->rect().center(), direction(frame, 10)); });
}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);
    measureDiagram();
    measureJSON();
    measureMap();
}

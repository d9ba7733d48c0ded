/*
 * Checks how PostGIS values are drawn, from the coordinates to the pixels of the finished map.
 * Some tests ask a real PostgreSQL database for geometries, turn them into shapes and look at the
 * popover. Others build a geometry by hand and test the shapes, the clipping or the mouse handling
 * alone. Where the drawing itself matters, the tests grab the map as an image and search it for a
 * colour, so they depend on the design colours and on the map having been painted.
 */
#include "inspectors/CellInspector.h"
#include "inspectors/map/MapView.h"
#include "inspectors/map/WorldCountries.h"
#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "ui/look/DesignTokens.h"

#include <QApplication>
#include <QClipboard>
#include <QPlainTextEdit>

using testing::Contains;
using Kind = PostGISGeometry::Kind;

namespace {

/// Around all that is drawn in the colour of geometries.
QRect drawnRect(QWidget *map)
{
    const QImage image = map->grab().toImage();
    // Only exact matches count, so blended pixels at soft edges are left out. Without a match the
    // result is a null rectangle.
    const QRgb accent = QColor(DesignTokens::Color::accent).rgb();
    QRect drawn;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            if (image.pixel(x, y) == accent)
                drawn |= QRect(x, y, 1, 1);
        }
    }
    return drawn;
}

// Counts rings by the even-odd rule: a position inside an outline and also inside a hole lies in
// two rings and is not land, unless another country fills the hole.
bool isLand(const QPointF &position)
{
    return std::ranges::any_of(worldCountries(), [&](const MapShapes::Rings &rings) {
        const auto contains = [&](const QPolygonF &ring) { return ring.containsPoint(position, Qt::OddEvenFill); };
        return std::ranges::count_if(rings, contains) % 2 == 1;
    });
}

}

TEST(Map, ShowsEveryKindOfPostGISValue)
{
    struct Case {
        QString name, ewkt, note;
    };
    // Without an SRID, the position decides: values that fit degrees get a map, larger ones do
    // not. SRID 3857 is in metres but can be placed on the globe, while 25832 is drawn without a
    // map. The "vast" line comes close to the largest double, so its extent must not overflow on
    // the way to the screen.
    const QList<Case> cases {
        { "point", "SRID=4326;POINT(13.4 52.5)", "SRID 4326" },
        { "line", "LINESTRING(-9.1 38.7,2.35 48.85,12.5 41.9)", "No SRID" },
        { "polygon", "SRID=4258;POLYGON((5 45,15 45,15 55,5 55,5 45),(8 48,12 48,12 52,8 52,8 48))", "SRID 4258" },
        { "points", "SRID=3857;MULTIPOINT(-8238310 4970072,15550408 4257980,16832000 -4011000)", "SRID 3857" },
        { "lines", "SRID=25832;MULTILINESTRING((500000 5700000,500400 5700300),(500100 5700300,500500 5700000))",
          "SRID 25832: shown without a map" },
        { "polygons", "MULTIPOLYGON(((0 0,400 0,200 300,0 0)),((500 0,900 0,700 300,500 0)))",
          "No SRID: shown without a map" },
        { "collection",
          "SRID=4326;GEOMETRYCOLLECTION(POINT(179 80),LINESTRING(-179 -80,0 0),"
          "POLYGON((20 0,60 0,40 30,20 0)),POINT EMPTY)",
          "SRID 4326" },
        { "house", "SRID=4326;POLYGON((13.4 52.5,13.4002 52.5,13.4002 52.5001,13.4 52.5))", "SRID 4326" },
        { "vast", "LINESTRING(-1e100 0,1e100 1e99,1e308 0)", "No SRID: shown without a map" },
        { "empty", "POINT EMPTY", "Empty geometry" },
    };
    SQLTestDatabase database(DatabaseType::postgresql, "CREATE EXTENSION postgis");
    QWidget window;
    showAndActivate(&window, 620, 480);
    CellInspector inspector(JSONInspectorSurface::sqlTab);
    for (const auto &[name, ewkt, note] : cases) {
        const QueryResult result = wait(database.engine->execute("SELECT '" + ewkt + "'::geometry"));
        ASSERT_TRUE(inspector.inspect(result, {}, &window, { 260, 0, 100, 24 })) << name;
        QWidget *popover = QApplication::activePopupWidget();
        EXPECT_EQ(popover->findChild<PostGISPopoverContent *>()->size(), QSize(560, 420));
        EXPECT_THAT(visibleTexts(popover), Contains(note));
        // The text is filled in after the popover opens, and the picture should include it.
        EXPECT_TRUE(eventually([popover] { return !popover->findChild<QPlainTextEdit *>()->document()->isEmpty(); }));
        savePictures(&window, "map-" + name);
        if (auto *map = popover->findChild<MapView *>()) {
            // The whole geometry must fit with a margin of 16 pixels on each side. A popover that
            // has no map view skips this check.
            EXPECT_TRUE(map->rect().adjusted(16, 16, -16, -16).contains(drawnRect(map))) << name;
        }
    }
}

TEST(Map, TakesDegreesOnlyFromSystemsAndPositionsOfTheGlobe)
{
    struct Case {
        std::optional<qint64> srid;
        PostGISCoordinate stored;
        bool isGeographic;
        QPointF shown;
    };
    // Latitude 91 is off the globe, so even SRID 4326 does not make it geographic. In Web Mercator
    // x = 20037508.34 is longitude 180, and 3e7 lies beyond it. Coordinates that are not
    // geographic are passed on unchanged.
    for (const auto &[srid, stored, isGeographic, shown] : QList<Case> {
             { {}, { -180, 90 }, true, { -180, 90 } },
             { 4269, { 1, 2 }, true, { 1, 2 } },
             { 4326, { 1, 91 }, false, { 1, 91 } },
             { 25832, { 1, 2 }, false, { 1, 2 } },
             { 3857, { 20037508.342789244, 5621521.486192 }, true, { 180, 45 } },
             { 3857, { 3e7, 0 }, false, { 3e7, 0 } },
         }) {
        const MapShapes shapes = MapShapes::of({ Kind::point, srid, { stored } });
        EXPECT_EQ(shapes.isGeographic, isGeographic) << stored.wktText();
        EXPECT_LT((shapes.points.value(0) - shown).manhattanLength(), 1e-6) << stored.wktText();
    }
}

TEST(Map, CrossesTheDateLineWithAGeographyOnly)
{
    SQLTestDatabase database(DatabaseType::postgresql, "CREATE EXTENSION postgis");
    // The line runs from 170 to -170: 20 degrees across the date line, or 340 the other way. The
    // polygon spans 10 or 350 degrees, and its hole lies wholly beyond the date line, so it has to
    // move along with the outer ring.
    const QString values[] {
        "LINESTRING(170 10,-170 20)",
        "POLYGON((175 -20,-175 -20,-175 -10,175 -10,175 -20),(-179 -18,-178 -18,-178 -17,-179 -18))",
    };
    for (const QString &value : values) {
        // Fetches the same value as geography in column 0 and as geometry in column 1. Only the
        // type tells which way round is meant.
        const QueryResult result
            = wait(database.engine->execute("SELECT '" + value + "'::geography, '" + value + "'::geometry"));
        const MapShapes geography = MapShapes::of(result.rows->geometry(0, 0).value());
        EXPECT_TRUE(geography.isGeographic);
        EXPECT_LE(geography.bounds()->width(), 20);
        EXPECT_GE(MapShapes::of(result.rows->geometry(0, 1).value()).bounds()->width(), 340);

        PostGISPopoverContent content(result.rows->geometry(0, 0).value());
        showAndActivate(&content, 560, 420);
        savePictures(&content, "map-date-line-" + value.left(4).toLower());
        const QImage image = content.findChild<MapView *>()->grab().toImage();
        const QRgb outside = QColor(DesignTokens::Color::windowBackground).rgb();
        // One column near each side of the picture must show map, not bare background, as the land
        // and sea have to go on past longitude 180.
        for (const int x : { 30, image.width() - 30 })
            EXPECT_NE(image.pixel(x, 20), outside) << "the world ends at the date line";
    }
}

TEST(Map, KnowsLandFromWaterAlsoAtTheDateLineAndThePole)
{
    // At latitude 67 land lies on both sides of the date line, while (0, 67) is water. A ring that
    // ran the long way round the globe would cover it. The last two positions of land are close to
    // the South Pole.
    for (const QPointF land : { QPointF(13.4, 52.5), { 178, 67 }, { -177, 67 }, { 0, -85 }, { 170, -86 } })
        EXPECT_TRUE(isLand(land)) << land.x() << ' ' << land.y();
    for (const QPointF water : { QPointF(-30, 30), { 0, 67 }, { -20, -16.5 }, { 0, -60 } })
        EXPECT_FALSE(isLand(water)) << water.x() << ' ' << water.y();
}

TEST(Map, ARingAroundTheWholeViewStillCoversIt)
{
    // Its corners are all far outside the view of 100 by 100, so dropping the points out of sight
    // would leave nothing.
    const QPolygonF diamond { { -1e9, 0 }, { 0, 1e9 }, { 1e9, 0 }, { 0, -1e9 }, { -1e9, 0 } };
    const QPolygonF traced = MapViewport { { 100, 100 } }.trace(diamond);
    // The traced ring may reach at most 20 pixels beyond the view, which keeps the huge
    // coordinates away from the painter. It must still surround the four corners.
    EXPECT_TRUE(QRectF(-20, -20, 140, 140).contains(traced.boundingRect()));
    for (const QPointF corner : { QPointF(1, 2), { 99, 2 }, { 1, 98 }, { 99, 98 } })
        EXPECT_TRUE(traced.containsPoint(corner, Qt::OddEvenFill));
}

TEST(Map, ZoomsAtThePointerMovesAndFitsAgain)
{
    PostGISPopoverContent content({ Kind::point, 4326, { { 13.4, 52.5 } } });
    showAndActivate(&content, 560, 420);
    auto *map = content.findChild<MapView *>();
    const QPoint middle = drawnRect(map).center();
    // Waits for the repaint and allows 4 pixels for rounding.
    const auto dotComesTo = [map](QPoint place) {
        return eventually([&] { return (drawnRect(map).center() - place).manhattanLength() <= 4; });
    };

    dragMouse(map, { 100, 100 }, { 150, 80 });
    EXPECT_TRUE(dotComesTo(middle + QPoint(50, -20)));
    turnWheel(map, middle + QPoint(100, -20), 1);
    // The dot was 50 pixels left of the pointer and is now 60 left of it, so one wheel step zooms
    // by 1.2 and the point under the pointer stays put.
    EXPECT_TRUE(dotComesTo(middle + QPoint(40, -20)));
    clickButton(&content, "Zoom In");
    // The button zooms by 1.5 around the middle of the view: an offset of (40, -20) becomes (60,
    // -30).
    EXPECT_TRUE(dotComesTo(middle + QPoint(60, -30)));
    clickButton(&content, "Fit");
    EXPECT_TRUE(dotComesTo(middle));
}

TEST(Map, CutsALongTextButCopiesAllOfIt)
{
    PostGISGeometry track { Kind::lineString };
    // The pairs take six characters or more each, so 5000 of them far exceed the 10,000 characters
    // on show. Copying must take the text from the geometry, not from the view.
    for (int step = 0; step < 5000; ++step)
        track.coordinates.append({ 1000.0 + step, double(step % 7) });
    PostGISPopoverContent content(track);
    showAndActivate(&content, 560, 420);
    EXPECT_TRUE(eventually([&] { return content.findChild<QPlainTextEdit *>()->toPlainText().size() == 10'000; }));
    clickButton(&content, "Copy");
    EXPECT_EQ(QApplication::clipboard()->text(), track.ewkt());
}

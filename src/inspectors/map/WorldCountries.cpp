#include "inspectors/map/WorldCountries.h"

#include "platform/files/Files.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <cmath>

// The file is TopoJSON: a list of arcs, each a chain of steps on a grid, and polygons whose rings name their arcs.

namespace {

constexpr double fullTurn = wholeGlobe.width();

QPointF pointOf(const QJsonValue &pair) { return { pair[0].toDouble(), pair[1].toDouble() }; }

QList<QPolygonF> readArcs(const QJsonDocument &topology)
{
    const QPointF scale = pointOf(topology["transform"]["scale"]);
    const QPointF origin = pointOf(topology["transform"]["translate"]);
    QList<QPolygonF> arcs;
    for (const QJsonValue steps : topology["arcs"].toArray()) {
        QPolygonF &arc = arcs.emplaceBack();
        QPointF onGrid;
        for (const QJsonValue step : steps.toArray()) {
            onGrid += pointOf(step);
            arc << origin + QPointF(onGrid.x() * scale.x(), onGrid.y() * scale.y());
        }
    }
    return arcs;
}

QPolygonF readRing(const QJsonArray &arcNumbers, const QList<QPolygonF> &arcs)
{
    QPolygonF ring;
    for (const QJsonValue number : arcNumbers) {
        const bool isReversed = number.toInt() < 0;
        QPolygonF arc = arcs[isReversed ? ~number.toInt() : number.toInt()];
        if (isReversed)
            std::ranges::reverse(arc);
        ring << arc;
    }
    // At the date line the longitude jumps, which would draw a line around the world.
    for (qsizetype index = 1; index < ring.size(); ++index)
        ring[index].rx() -= fullTurn * std::round((ring[index].x() - ring[index - 1].x()) / fullTurn);
    // Only the coast of Antarctica goes all the way round: it is closed over the pole.
    if (std::abs(ring.last().x() - ring.first().x()) > fullTurn / 2)
        ring << QPolygonF { { ring.last().x(), -90 }, { ring.first().x(), -90 }, ring.first() };
    return ring;
}

void addPolygon(const QJsonArray &ringArcs, const QList<QPolygonF> &arcs, QList<MapShapes::Rings> &polygons)
{
    MapShapes::Rings rings;
    for (const QJsonValue arcNumbers : ringArcs)
        rings << readRing(arcNumbers.toArray(), arcs);
    polygons << rings;

    const QRectF bounds = rings.first().boundingRect();
    if (bounds.left() >= wholeGlobe.left() && bounds.right() <= wholeGlobe.right())
        return;
    for (QPolygonF &ring : rings)
        ring.translate(bounds.left() < wholeGlobe.left() ? fullTurn : -fullTurn, 0);
    polygons << rings;
}

QList<MapShapes::Rings> readCountries()
{
    const auto topology = QJsonDocument::fromJson(readFile(":/world/countries-50m.json").value());
    const QList<QPolygonF> arcs = readArcs(topology);
    QList<MapShapes::Rings> polygons;
    for (const QJsonValue country : topology["objects"]["countries"]["geometries"].toArray()) {
        const QJsonArray parts
            = country["type"] == "Polygon" ? QJsonArray { country["arcs"] } : country["arcs"].toArray();
        for (const QJsonValue part : parts)
            addPolygon(part.toArray(), arcs, polygons);
    }
    return polygons;
}

}

const QList<MapShapes::Rings> &worldCountries()
{
    static const QList<MapShapes::Rings> countries = readCountries();
    return countries;
}

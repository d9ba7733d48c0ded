#include "inspectors/map/MapShapes.h"

#include <QtMath>
#include <cmath>

namespace {

using Projection = QPointF (*)(const PostGISCoordinate &);

constexpr qint64 webMercator = 3857;

QPointF asItIs(const PostGISCoordinate &coordinate) { return { coordinate.x, coordinate.y }; }

QPointF fromWebMercator(const PostGISCoordinate &coordinate)
{
    constexpr double earthRadius = 6'378'137;
    return { qRadiansToDegrees(coordinate.x / earthRadius),
             qRadiansToDegrees(std::atan(std::sinh(coordinate.y / earthRadius))) };
}

QPolygonF positionsOf(const PostGISGeometry &geometry, Projection project)
{
    // Beyond it the distance between two positions would not be finite.
    constexpr double largest = 1e150;
    QPolygonF positions;
    for (const PostGISCoordinate &coordinate : geometry.coordinates) {
        if (std::abs(coordinate.x) < largest && std::abs(coordinate.y) < largest)
            positions << project(coordinate);
    }
    return positions;
}

void collect(const PostGISGeometry &geometry, Projection project, MapShapes &shapes)
{
    switch (geometry.kind) {
    case PostGISGeometry::Kind::point: shapes.points << positionsOf(geometry, project); break;
    case PostGISGeometry::Kind::lineString: shapes.lines << positionsOf(geometry, project); break;
    case PostGISGeometry::Kind::polygon:
        shapes.polygons.emplaceBack();
        for (const PostGISGeometry &ring : geometry.members)
            shapes.polygons.last() << positionsOf(ring, project);
        break;
    default:
        for (const PostGISGeometry &member : geometry.members)
            collect(member, project, shapes);
    }
}

bool liesOnGlobe(const MapShapes &shapes)
{
    constexpr double rounding = 1e-6;
    const QRectF globe = wholeGlobe.adjusted(-rounding, -rounding, rounding, rounding);
    const auto bounds = shapes.bounds();
    return bounds && globe.contains(bounds->topLeft()) && globe.contains(bounds->bottomRight());
}

/// A position lies at most half the globe away from the one before it, if need be beyond the date line.
void takeShortWay(QPolygonF &positions, double from)
{
    for (QPointF &position : positions) {
        position.rx() += 360 * std::nearbyint((from - position.x()) / 360);
        from = position.x();
    }
}

void takeShortWay(MapShapes &shapes)
{
    for (QPolygonF &line : shapes.lines)
        takeShortWay(line, line.value(0).x());
    for (MapShapes::Rings &rings : shapes.polygons) {
        const double start = rings.value(0).value(0).x();
        for (QPolygonF &ring : rings)
            takeShortWay(ring, start);
    }
}

}

MapShapes MapShapes::of(const PostGISGeometry &geometry)
{
    const qint64 srid = geometry.srid.value_or(0);
    if (srid == webMercator) {
        MapShapes converted { .isGeographic = true };
        collect(geometry, fromWebMercator, converted);
        if (liesOnGlobe(converted))
            return converted;
    }
    MapShapes shapes;
    collect(geometry, asItIs, shapes);
    const bool countsInDegrees = srid == 0 || srid == 4326 || srid == 4258 || srid == 4269;
    shapes.isGeographic = countsInDegrees && liesOnGlobe(shapes);
    if (shapes.isGeographic && geometry.isGeography)
        takeShortWay(shapes);
    return shapes;
}

std::optional<QRectF> MapShapes::bounds() const
{
    QPolygonF corners;
    const auto include = [&corners](const QPolygonF &positions) {
        const QRectF bounds = positions.boundingRect();
        if (!positions.isEmpty())
            corners << bounds.topLeft() << bounds.bottomRight();
    };
    include(points);
    std::ranges::for_each(lines, include);
    for (const Rings &rings : polygons)
        std::ranges::for_each(rings, include);
    return corners.isEmpty() ? std::nullopt : std::optional(corners.boundingRect());
}

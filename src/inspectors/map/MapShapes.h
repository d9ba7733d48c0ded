#pragma once

#include "model/result/PostGISGeometry.h"

#include <QPolygonF>

/// What a map draws. On the globe x is the longitude and y the latitude. What crosses the date line goes on beyond 180°.
struct MapShapes {
    /// The outline and its holes.
    using Rings = QList<QPolygonF>;

    QPolygonF points;
    QList<QPolygonF> lines;
    QList<Rings> polygons;
    bool isGeographic = false;

    /// Without the positions that are not finite. Web Mercator becomes degrees.
    static MapShapes of(const PostGISGeometry &geometry);

    /// Nothing without any position.
    std::optional<QRectF> bounds() const;
};

inline constexpr QRectF wholeGlobe { -180, -90, 360, 180 };

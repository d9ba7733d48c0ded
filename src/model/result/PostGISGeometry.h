#pragma once

#include <QList>
#include <QString>
#include <optional>
#include <vector>

struct PostGISCoordinate {
    double x = 0;
    double y = 0;
    std::optional<double> z;
    std::optional<double> m;

    QString wktText() const;
    bool operator==(const PostGISCoordinate &) const = default;
};

/// A decoded PostGIS value. Nothing about its shape is validated.
struct PostGISGeometry {
    enum class Kind { point, lineString, polygon, multiPoint, multiLineString, multiPolygon, geometryCollection };

    Kind kind = Kind::point;
    std::optional<qint64> srid;
    /// Of a point (one) or a line string.
    QList<PostGISCoordinate> coordinates;
    /// Of every other kind: the rings of a polygon as line strings, the parts of a multi form, the members of a
    /// collection. Only those of a collection have an `srid`.
    std::vector<PostGISGeometry> members;

    QString wkt() const;
    /// `wkt`, after "SRID=4326;" where there is one.
    QString ewkt() const;

    bool operator==(const PostGISGeometry &) const = default;
};

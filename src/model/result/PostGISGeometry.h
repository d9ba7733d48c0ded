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
    /// Of a point (one, unless it is empty) or a line string.
    QList<PostGISCoordinate> coordinates;
    /// Of every other kind: the rings of a polygon as line strings, the parts of a multi form, the members of a
    /// collection. Only those of a collection have an `srid`.
    std::vector<PostGISGeometry> members;
    /// Which ordinates there are beside x and y. An empty geometry has no coordinate to tell it.
    bool hasZ = false;
    bool hasM = false;
    /// Of the type "geography", whose edges take the short way around the globe. Members do not repeat it.
    bool isGeography = false;

    QString wkt() const;
    /// `wkt`, after "SRID=4326;" where there is one.
    QString ewkt() const;

    bool operator==(const PostGISGeometry &) const = default;
};

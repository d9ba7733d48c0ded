/*
 * Writes a decoded geometry as WKT, and as EWKT with the SRID in front. The text is built by
 * recursion: members of a collection are written with their own keyword, those of other kinds as
 * bare bodies.
 */
#include "model/result/PostGISGeometry.h"

#include "platform/text/NumberText.h"

#include <QStringList>
#include <algorithm>
#include <cmath>

namespace {

QString wktNumber(double number)
{
    // 3.0 is written as "3". The bound keeps the cast within qint64 and sends infinity to
    // `doubleText`; NaN fails the first comparison.
    const bool isWhole = number == std::round(number) && std::abs(number) < 1e15;
    return isWhole ? QString::number(qint64(number)) : doubleText(number);
}

bool hasEmptyPart(const PostGISGeometry &geometry)
{
    // One empty part at any depth is enough, such as an empty point in a multipoint.
    return geometry.members.empty() ? geometry.coordinates.isEmpty()
                                    : std::ranges::any_of(geometry.members, hasEmptyPart);
}

/// What follows the keyword.
QString wktBody(const PostGISGeometry &geometry)
{
    QStringList parts;
    for (const PostGISCoordinate &coordinate : geometry.coordinates)
        parts << coordinate.wktText();
    // A ring gives "(0 0, 4 0, 0 0)", and its polygon wraps that into "((0 0, 4 0, 0 0))".
    for (const PostGISGeometry &member : geometry.members)
        parts << (geometry.kind == PostGISGeometry::Kind::geometryCollection ? member.wkt() : wktBody(member));
    return parts.isEmpty() ? QString("EMPTY") : '(' + parts.join(", ") + ')';
}

}

QString PostGISCoordinate::wktText() const
{
    QString text = wktNumber(x) + ' ' + wktNumber(y);
    // With `m` alone there are three numbers, just as with `z` alone, so `wkt` has to name the M.
    for (const auto &ordinate : { z, m }) {
        if (ordinate)
            text += ' ' + wktNumber(*ordinate);
    }
    return text;
}

QString PostGISGeometry::wkt() const
{
    static constexpr std::array keywords { "POINT",           "LINESTRING",   "POLYGON",           "MULTIPOINT",
                                           "MULTILINESTRING", "MULTIPOLYGON", "GEOMETRYCOLLECTION" };
    // Indexed by `kind`: the order must be that of the enum.
    const QString keyword = keywords.at(size_t(kind));
    const QString body = wktBody(*this);
    // The number of ordinates tells the dimensions, except that a third one is taken for Z.
    if (!hasEmptyPart(*this) && (hasZ || !hasM))
        return keyword + body;
    // 1 2 with m = 5 gives "POINT M (1 2 5)", with z = 5 "POINT(1 2 5)"; an empty point with
    // `hasZ` gives "POINT Z EMPTY".
    const QString dimensions = QString(hasZ ? "Z" : "") + (hasM ? "M" : "");
    return keyword + (dimensions.isEmpty() ? "" : ' ' + dimensions) + ' ' + body;
}

QString PostGISGeometry::ewkt() const { return srid ? "SRID=" + QString::number(*srid) + ';' + wkt() : wkt(); }

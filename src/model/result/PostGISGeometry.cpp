#include "model/result/PostGISGeometry.h"

#include "platform/NumberText.h"

#include <QStringList>
#include <cmath>

namespace {

QString wktNumber(double number)
{
    const bool isWhole = number == std::round(number) && std::abs(number) < 1e15;
    return isWhole ? QString::number(qint64(number)) : doubleText(number);
}

/// What follows the keyword.
QString wktBody(const PostGISGeometry &geometry)
{
    QStringList parts;
    for (const PostGISCoordinate &coordinate : geometry.coordinates)
        parts << coordinate.wktText();
    for (const PostGISGeometry &member : geometry.members)
        parts << (geometry.kind == PostGISGeometry::Kind::geometryCollection ? member.wkt() : wktBody(member));
    return '(' + parts.join(", ") + ')';
}

}

QString PostGISCoordinate::wktText() const
{
    QString text = wktNumber(x) + ' ' + wktNumber(y);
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
    return keywords.at(size_t(kind)) + wktBody(*this);
}

QString PostGISGeometry::ewkt() const { return srid ? "SRID=" + QString::number(*srid) + ';' + wkt() : wkt(); }

#include "engines/sql/postgresql/WKBReader.h"

#include <QtEndian>
#include <algorithm>
#include <cctype>
#include <cmath>

using Kind = PostGISGeometry::Kind;

namespace {

constexpr quint32 hasZ = 0x8000'0000;
constexpr quint32 hasM = 0x4000'0000;
constexpr quint32 hasSRID = 0x2000'0000;
constexpr int deepestNesting = 32;

class NotAGeometry { };

void require(bool holds)
{
    if (!holds)
        throw NotAGeometry();
}

/// Points for a multi-point, and so on.
Kind partKind(Kind multiKind) { return Kind(int(multiKind) - int(Kind::multiPoint)); }

}

std::optional<PostGISGeometry> WKBReader::geometryFromHex(std::string_view hex)
{
    if (hex.size() % 2 != 0 || !std::ranges::all_of(hex, [](uchar digit) { return std::isxdigit(digit); }))
        return std::nullopt;
    const QByteArray bytes = QByteArray::fromHex(QByteArray::fromRawData(hex.data(), qsizetype(hex.size())));
    try {
        return WKBReader(bytes).readGeometry(0);
    } catch (const NotAGeometry &) {
        return std::nullopt;
    }
}

template <typename Number> Number WKBReader::read()
{
    require(m_rest.size() >= qsizetype(sizeof(Number)));
    const char *bytes = std::exchange(m_rest, m_rest.sliced(sizeof(Number))).data();
    return m_isLittleEndian ? qFromLittleEndian<Number>(bytes) : qFromBigEndian<Number>(bytes);
}

PostGISGeometry WKBReader::readGeometry(int nesting)
{
    const auto byteOrder = read<quint8>();
    require(byteOrder <= 1 && nesting <= deepestNesting);
    m_isLittleEndian = byteOrder == 1;
    const auto typeWord = read<quint32>();
    const int kindCode = typeWord & 0xFF;
    require(kindCode >= 1 && kindCode <= 7);

    PostGISGeometry geometry { .kind = Kind(kindCode - 1),
                               .hasZ = bool(typeWord & hasZ),
                               .hasM = bool(typeWord & hasM) };
    if (typeWord & hasSRID)
        geometry.srid = read<quint32>();
    if (geometry.kind == Kind::point) {
        // An empty point has no count that could be 0.
        if (const PostGISCoordinate point = readCoordinate(typeWord); !std::isnan(point.x) || !std::isnan(point.y))
            geometry.coordinates = { point };
    } else if (geometry.kind == Kind::lineString) {
        geometry.coordinates = readCoordinates(typeWord);
    } else if (geometry.kind == Kind::polygon) {
        for (auto left = read<quint32>(); left > 0; --left)
            geometry.members.push_back({ .kind = Kind::lineString, .coordinates = readCoordinates(typeWord) });
    } else {
        for (auto left = read<quint32>(); left > 0; --left) {
            PostGISGeometry &member = geometry.members.emplace_back(readGeometry(nesting + 1));
            if (geometry.kind != Kind::geometryCollection) {
                require(member.kind == partKind(geometry.kind));
                member.srid.reset();
            }
        }
    }
    return geometry;
}

PostGISCoordinate WKBReader::readCoordinate(quint32 typeWord)
{
    PostGISCoordinate coordinate { .x = read<double>(), .y = read<double>() };
    if (typeWord & hasZ)
        coordinate.z = read<double>();
    if (typeWord & hasM)
        coordinate.m = read<double>();
    return coordinate;
}

QList<PostGISCoordinate> WKBReader::readCoordinates(quint32 typeWord)
{
    QList<PostGISCoordinate> coordinates;
    for (auto left = read<quint32>(); left > 0; --left)
        coordinates.append(readCoordinate(typeWord));
    return coordinates;
}

#pragma once

#include "model/result/PostGISGeometry.h"

#include <string_view>

/// Reads PostGIS values in the form in which the server sends them: extended well-known binary, in hexadecimal.
class WKBReader {
public:
    /// Nothing for a text that does not start with a whole geometry.
    static std::optional<PostGISGeometry> geometryFromHex(std::string_view hex);

private:
    explicit WKBReader(QByteArrayView bytes) : m_rest(bytes) { }

    PostGISGeometry readGeometry(int nesting);
    PostGISCoordinate readCoordinate(quint32 typeWord);
    QList<PostGISCoordinate> readCoordinates(quint32 typeWord);
    template <typename Number> Number read();

    QByteArrayView m_rest;
    /// Each geometry names its own, a member of another too.
    bool m_isLittleEndian = true;
};

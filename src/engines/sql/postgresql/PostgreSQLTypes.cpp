#include "engines/sql/postgresql/PostgreSQLTypes.h"

#include "engines/sql/Magnitudes.h"
#include "engines/sql/postgresql/WKBReader.h"
#include "platform/text/NumberText.h"

#include <libpq-fe.h>
#include <memory>

namespace {

DatabaseValue decodeBoolean(std::string_view bytes) { return DatabaseValue::boolean(bytes == "t"); }

DatabaseValue decodeBytea(std::string_view bytes)
{
    size_t size = 0;
    const std::unique_ptr<uchar, decltype(&PQfreemem)> data(
        PQunescapeBytea(reinterpret_cast<const uchar *>(std::string(bytes).c_str()), &size), PQfreemem);
    if (!data)
        throw std::bad_alloc();
    return DatabaseValue::data(QByteArray(reinterpret_cast<const char *>(data.get()), qsizetype(size)));
}

DatabaseValue decodeGeometryOrText(std::string_view bytes)
{
    const auto geometry = WKBReader::geometryFromHex(bytes);
    return DatabaseValue::text(geometry ? geometry->ewkt() : fromUtf8(bytes));
}

std::optional<PostGISGeometry> geographyFromHex(std::string_view hex)
{
    auto geometry = WKBReader::geometryFromHex(hex);
    if (geometry)
        geometry->isGeography = true;
    return geometry;
}

constexpr ColumnFormat booleanFormat { decodeBoolean };
constexpr ColumnFormat byteaFormat { decodeBytea };

constexpr Oid numericType = 1700;

struct BuiltInType {
    Oid oid;
    const char *name;
    const ColumnFormat *format = &ColumnFormat::text;
};

constexpr BuiltInType namedTypes[] {
    { 16, "boolean", &booleanFormat },
    { 17, "bytea", &byteaFormat },
    { 20, "bigint", &ColumnFormat::integer },
    { 21, "smallint", &ColumnFormat::integer },
    { 23, "integer", &ColumnFormat::integer },
    { 25, "text" },
    { 26, "oid", &ColumnFormat::integer },
    { 114, "json", &ColumnFormat::json },
    { 142, "xml" },
    { 700, "real", &ColumnFormat::double_ },
    { 701, "double precision", &ColumnFormat::double_ },
    { 790, "money" },
    { 1042, "character" },
    { 1043, "character varying" },
    { 1082, "date" },
    { 1083, "time" },
    { 1114, "timestamp" },
    { 1184, "timestamp with time zone" },
    { 1186, "interval" },
    { numericType, "numeric", &ColumnFormat::exactNumber },
    { 2950, "uuid", &ColumnFormat::uuid },
    { 3802, "jsonb", &ColumnFormat::json },
};

/// Of json, smallint, integer, text, varchar, bigint, real, double precision and jsonb.
constexpr Oid arrayTypes[] { 199, 1005, 1007, 1009, 1015, 1016, 1021, 1022, 3807 };

decltype(ColumnFormat::magnitude) magnitudeOf(Oid type)
{
    switch (type) {
    case 28:                       // xid
    case 29:                       // cid
    case 5069: return parseDouble; // xid8
    case 790: return Magnitudes::ofMoney;
    case 1186: return Magnitudes::ofDuration;
    case 1082:
    case 1114:
    case 1184: return Magnitudes::ofMoment;
    default: return nullptr;
    }
}

const BuiltInType *findNamedType(Oid type)
{
    const auto *found = std::ranges::find(namedTypes, type, &BuiltInType::oid);
    return found == std::end(namedTypes) ? nullptr : found;
}

}

namespace PostgreSQLTypes {

QString typeName(Oid type)
{
    const BuiltInType *named = findNamedType(type);
    return named ? named->name : "unknown";
}

ColumnFormat columnFormat(Oid type, Decoding decoding)
{
    if (decoding == Decoding::forCopying && type == numericType)
        return ColumnFormat::text;
    if (std::ranges::count(arrayTypes, type) > 0)
        return ColumnFormat::array;
    const BuiltInType *named = findNamedType(type);
    ColumnFormat format = named ? *named->format : ColumnFormat::text;
    if (!format.magnitude)
        format.magnitude = magnitudeOf(type);
    return format;
}

bool isAdded(Oid type) { return type >= 16384; }

bool startsLikeGeometry(std::string_view bytes)
{
    // A byte order and a type word.
    return bytes.size() >= 10 && (bytes.starts_with("00") || bytes.starts_with("01"));
}

const ColumnFormat *geometryFormat(std::string_view typeName)
{
    static constexpr ColumnFormat geometry { .decode = decodeGeometryOrText, .geometry = WKBReader::geometryFromHex };
    static constexpr ColumnFormat geography { .decode = decodeGeometryOrText, .geometry = geographyFromHex };
    return typeName == "geometry" ? &geometry : typeName == "geography" ? &geography : nullptr;
}

}

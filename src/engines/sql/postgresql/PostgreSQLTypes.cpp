#include "engines/sql/postgresql/PostgreSQLTypes.h"

#include "engines/sql/postgresql/WKBReader.h"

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

/// A byte order and a type word.
bool startsLikeGeometry(std::string_view bytes)
{
    return bytes.size() >= 10 && (bytes.starts_with("00") || bytes.starts_with("01"));
}

std::optional<PostGISGeometry> readGeometry(std::string_view bytes)
{
    return startsLikeGeometry(bytes) ? WKBReader::geometryFromHex(bytes) : std::nullopt;
}

DatabaseValue decodeGeometryOrText(std::string_view bytes)
{
    const auto geometry = readGeometry(bytes);
    return DatabaseValue::text(geometry ? geometry->ewkt() : fromUtf8(bytes));
}

std::optional<VerbatimCell> verbatimUnlessGeometry(std::string_view bytes)
{
    return startsLikeGeometry(bytes) ? std::nullopt : ColumnFormat::text.verbatim(bytes);
}

constexpr ColumnFormat booleanFormat { decodeBoolean };
constexpr ColumnFormat byteaFormat { decodeBytea };
constexpr ColumnFormat geometryOrTextFormat { decodeGeometryOrText, verbatimUnlessGeometry, readGeometry };

constexpr Oid numericType = 1700;
/// Types from here on come from extensions and users; those of PostGIS differ from database to database.
constexpr Oid firstAddedType = 16384;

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
    { 114, "json", &ColumnFormat::json },
    { 142, "xml" },
    { 700, "real", &ColumnFormat::double_ },
    { 701, "double precision", &ColumnFormat::double_ },
    { 1042, "character" },
    { 1043, "character varying" },
    { 1082, "date" },
    { 1083, "time" },
    { 1114, "timestamp" },
    { 1184, "timestamp with time zone" },
    { numericType, "numeric", &ColumnFormat::exactNumber },
    { 2950, "uuid", &ColumnFormat::uuid },
    { 3802, "jsonb", &ColumnFormat::json },
};

/// Of json, smallint, integer, text, varchar, bigint, real, double precision and jsonb.
constexpr Oid arrayTypes[] { 199, 1005, 1007, 1009, 1015, 1016, 1021, 1022, 3807 };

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
    if (decoding == Decoding::forCopying && (type == numericType || type >= firstAddedType))
        return ColumnFormat::text;
    if (const BuiltInType *named = findNamedType(type))
        return *named->format;
    if (std::ranges::count(arrayTypes, type) > 0)
        return ColumnFormat::array;
    return type >= firstAddedType ? geometryOrTextFormat : ColumnFormat::text;
}

}

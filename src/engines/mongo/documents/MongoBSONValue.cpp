#include "engines/mongo/documents/MongoBSONValue.h"

#include "engines/mongo/documents/MongoJSON.h"
#include "model/result/ColumnFormat.h"
#include "platform/text/NumberText.h"

using Kind = MongoBSONValue::Kind;

namespace {

DatabaseValue dateCell(int64_t milliseconds)
{
    // The ends of BSON's range, which stand for "never" and "always" in many collections, lie beyond a Timestamp's.
    constexpr int64_t furthest = std::numeric_limits<int64_t>::max() / 1000;
    if (milliseconds > furthest || milliseconds < -furthest)
        return DatabaseValue::text(QString("Date(%1)").arg(milliseconds));
    return DatabaseValue::date(Timestamp(std::chrono::milliseconds(milliseconds)));
}

/// Infinities and NaN are no numbers in SQL.
DatabaseValue decimalCell(const bson_decimal128_t &decimal)
{
    char text[BSON_DECIMAL128_STRING];
    bson_decimal128_to_string(&decimal, text);
    return isNumberInSQL(text) ? DatabaseValue::decimal(text) : DatabaseValue::text(text);
}

QString objectIdText(const bson_oid_t &id)
{
    char digits[2 * sizeof id + 1];
    bson_oid_to_string(&id, digits);
    return QString(R"(ObjectId("%1"))").arg(digits);
}

QString binaryText(const uint8_t *bytes, uint32_t length)
{
    constexpr uint32_t shownBytes = 16;
    const QByteArray prefix(reinterpret_cast<const char *>(bytes), std::min(length, shownBytes));
    return QString("Binary(%1…, %2 bytes)").arg(QString::fromLatin1(prefix.toBase64())).arg(length);
}

DatabaseValue cellOf(Kind kind, const bson_value_t &element)
{
    const auto text = DatabaseValue::text;
    const auto &value = element.value;
    switch (kind) {
    case Kind::bool_: return DatabaseValue::boolean(value.v_bool);
    case Kind::int32: return DatabaseValue::integer(value.v_int32);
    case Kind::int64: return DatabaseValue::integer(value.v_int64);
    case Kind::double_: return DatabaseValue::double_(value.v_double);
    case Kind::decimal128: return decimalCell(value.v_decimal128);
    case Kind::string: return text(fromUtf8({ value.v_utf8.str, value.v_utf8.len }));
    case Kind::objectId: return text(objectIdText(value.v_oid));
    case Kind::date: return dateCell(value.v_datetime);
    case Kind::regex: return text('/' + fromUtf8(value.v_regex.regex) + '/' + fromUtf8(value.v_regex.options));
    case Kind::binary: return text(binaryText(value.v_binary.data, value.v_binary.data_len));
    case Kind::timestamp:
        return text(QString("Timestamp(%1, %2)").arg(value.v_timestamp.timestamp).arg(value.v_timestamp.increment));
    case Kind::javascript: return text("Code(\"" + fromUtf8({ value.v_code.code, value.v_code.code_len }) + "\")");
    case Kind::symbol: return text(fromUtf8({ value.v_symbol.symbol, value.v_symbol.len }));
    case Kind::minKey: return text("MinKey");
    case Kind::maxKey: return text("MaxKey");
    case Kind::document:
    case Kind::array:
    case Kind::null:
    case Kind::undefined: break;
    }
    return {};
}

}

Kind MongoBSONValue::kindOf(const bson_iter_t &element)
{
    switch (bson_iter_type(&element)) {
    case BSON_TYPE_BOOL: return Kind::bool_;
    case BSON_TYPE_INT32: return Kind::int32;
    case BSON_TYPE_INT64: return Kind::int64;
    case BSON_TYPE_DOUBLE: return Kind::double_;
    case BSON_TYPE_DECIMAL128: return Kind::decimal128;
    case BSON_TYPE_UTF8: return Kind::string;
    case BSON_TYPE_OID: return Kind::objectId;
    case BSON_TYPE_DATE_TIME: return Kind::date;
    case BSON_TYPE_REGEX: return Kind::regex;
    case BSON_TYPE_BINARY: return Kind::binary;
    case BSON_TYPE_TIMESTAMP: return Kind::timestamp;
    case BSON_TYPE_CODE: return Kind::javascript;
    case BSON_TYPE_SYMBOL: return Kind::symbol;
    case BSON_TYPE_DOCUMENT: return Kind::document;
    case BSON_TYPE_ARRAY: return Kind::array;
    case BSON_TYPE_MINKEY: return Kind::minKey;
    case BSON_TYPE_MAXKEY: return Kind::maxKey;
    case BSON_TYPE_UNDEFINED: return Kind::undefined;
    default: return Kind::null;
    }
}

MongoBSONValue MongoBSONValue::read(const bson_iter_t &element)
{
    bson_iter_t holder = element; // the value lives inside the iterator
    const bson_value_t *value = bson_iter_value(&holder);
    if (!value)
        return {};
    const Kind kind = kindOf(element);
    const bool hasTextForm = kind != Kind::document && kind != Kind::array && value->value_type != BSON_TYPE_CODEWSCOPE
        && value->value_type != BSON_TYPE_DBPOINTER;
    return { kind, hasTextForm ? cellOf(kind, *value) : DatabaseValue::json(fromUtf8(extendedJSON(element))) };
}

MongoBSONValue MongoBSONValue::ofField(const MongoBSONDocument &document, const char *name)
{
    bson_iter_t element;
    return bson_iter_init_find(&element, document.raw(), name) ? read(element) : MongoBSONValue();
}

std::optional<QString> MongoBSONValue::string() const
{
    return kind == Kind::string ? std::optional(databaseValue.asText()) : std::nullopt;
}

std::optional<QString> columnTypeName(Kind kind)
{
    if (kind == Kind::null || kind == Kind::undefined)
        return std::nullopt;
    return kind == Kind::javascript ? "code" : rawValue(kind);
}

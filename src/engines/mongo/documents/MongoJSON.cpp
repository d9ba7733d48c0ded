#include "engines/mongo/documents/MongoJSON.h"

#include "model/result/ColumnFormat.h"
#include "platform/text/NumberText.h"

#include <QByteArray>
#include <cmath>

namespace {

void appendValue(std::string &out, const bson_iter_t &element);

void appendString(std::string &out, std::string_view text)
{
    constexpr std::string_view escaped = "\"\\\b\f\n\r\t";
    constexpr std::string_view escapeLetters = "\"\\bfnrt";
    if (!QByteArrayView(text.data(), qsizetype(text.size())).isValidUtf8())
        return appendString(out, fromUtf8(text).toStdString());
    out += '"';
    for (const char byte : text) {
        if (const size_t index = escaped.find(byte); index != escaped.npos)
            out += { '\\', escapeLetters[index] };
        else if (uchar(byte) < ' ')
            out += QString("\\u%1").arg(byte, 4, 16, QChar('0')).toStdString();
        else
            out += byte;
    }
    out += '"';
}

void appendFields(std::string &out, bson_iter_t &fields, bool areNamed)
{
    const char *separator = " ";
    out += areNamed ? '{' : '[';
    while (bson_iter_next(&fields)) {
        out += std::exchange(separator, ", ");
        if (areNamed) {
            appendString(out, { bson_iter_key(&fields), bson_iter_key_len(&fields) });
            out += " : ";
        }
        appendValue(out, fields);
    }
    out += areNamed ? " }" : " ]";
}

void appendDocument(std::string &out, const uint8_t *data, uint32_t size)
{
    bson_iter_t fields;
    if (bson_iter_init_from_data(&fields, data, size))
        appendFields(out, fields, true);
}

/// { "$oid" : "65a1…" }
void appendWrapped(std::string &out, const char *type, std::string_view text)
{
    out.append("{ \"").append(type) += "\" : ";
    appendString(out, text);
    out += " }";
}

std::string objectIdText(const bson_oid_t &id)
{
    char digits[2 * sizeof id + 1];
    bson_oid_to_string(&id, digits);
    return digits;
}

std::string doubleDigits(double number)
{
    if (std::isfinite(number))
        return doubleText(number).toStdString();
    return std::isnan(number) ? "NaN" : number > 0 ? "Infinity" : "-Infinity";
}

std::string decimalDigits(const bson_decimal128_t &number)
{
    char text[BSON_DECIMAL128_STRING];
    bson_decimal128_to_string(&number, text);
    return text;
}

void appendBinary(std::string &out, const bson_value_t &value)
{
    const auto &[data, length, subtype]
        = std::tie(value.value.v_binary.data, value.value.v_binary.data_len, value.value.v_binary.subtype);
    const auto bytes = QByteArray::fromRawData(reinterpret_cast<const char *>(data), length);
    out.append(R"({ "$binary" : { "base64" : ")").append(bytes.toBase64().toStdString());
    out.append(R"(", "subType" : ")").append(QByteArray(1, char(subtype)).toHex().toStdString()) += "\" } }";
}

void appendValue(std::string &out, const bson_iter_t &element)
{
    bson_iter_t holder = element; // the value lives inside the iterator
    const bson_value_t *found = bson_iter_value(&holder);
    if (!found) {
        out += "null";
        return;
    }
    const auto &value = found->value;
    switch (found->value_type) {
    case BSON_TYPE_BOOL: out += value.v_bool ? "true" : "false"; break;
    case BSON_TYPE_INT32: appendWrapped(out, "$numberInt", std::to_string(value.v_int32)); break;
    case BSON_TYPE_INT64: appendWrapped(out, "$numberLong", std::to_string(value.v_int64)); break;
    case BSON_TYPE_DOUBLE: appendWrapped(out, "$numberDouble", doubleDigits(value.v_double)); break;
    case BSON_TYPE_DECIMAL128: appendWrapped(out, "$numberDecimal", decimalDigits(value.v_decimal128)); break;
    case BSON_TYPE_UTF8: appendString(out, { value.v_utf8.str, value.v_utf8.len }); break;
    case BSON_TYPE_OID: appendWrapped(out, "$oid", objectIdText(value.v_oid)); break;
    case BSON_TYPE_BINARY: appendBinary(out, *found); break;
    case BSON_TYPE_SYMBOL: appendWrapped(out, "$symbol", { value.v_symbol.symbol, value.v_symbol.len }); break;
    case BSON_TYPE_CODE: appendWrapped(out, "$code", { value.v_code.code, value.v_code.code_len }); break;
    case BSON_TYPE_DATE_TIME:
        out += R"({ "$date" : )";
        appendWrapped(out, "$numberLong", std::to_string(value.v_datetime));
        out += " }";
        break;
    case BSON_TYPE_TIMESTAMP:
        out += R"({ "$timestamp" : { "t" : )" + std::to_string(value.v_timestamp.timestamp) + R"(, "i" : )"
            + std::to_string(value.v_timestamp.increment) + " } }";
        break;
    case BSON_TYPE_REGEX:
        out += R"({ "$regularExpression" : { "pattern" : )";
        appendString(out, value.v_regex.regex);
        out += R"(, "options" : )";
        appendString(out, value.v_regex.options);
        out += " } }";
        break;
    case BSON_TYPE_CODEWSCOPE:
        out += R"({ "$code" : )";
        appendString(out, { value.v_codewscope.code, value.v_codewscope.code_len });
        out += R"(, "$scope" : )";
        appendDocument(out, value.v_codewscope.scope_data, value.v_codewscope.scope_len);
        out += " }";
        break;
    case BSON_TYPE_DBPOINTER:
        out += R"({ "$dbPointer" : { "$ref" : )";
        appendString(out, { value.v_dbpointer.collection, value.v_dbpointer.collection_len });
        out += R"(, "$id" : )";
        appendWrapped(out, "$oid", objectIdText(value.v_dbpointer.oid));
        out += " } }";
        break;
    case BSON_TYPE_DOCUMENT:
    case BSON_TYPE_ARRAY:
        if (bson_iter_t fields; bson_iter_recurse(&element, &fields))
            appendFields(out, fields, found->value_type == BSON_TYPE_DOCUMENT);
        break;
    case BSON_TYPE_MINKEY: out += R"({ "$minKey" : 1 })"; break;
    case BSON_TYPE_MAXKEY: out += R"({ "$maxKey" : 1 })"; break;
    case BSON_TYPE_UNDEFINED: out += R"({ "$undefined" : true })"; break;
    default: out += "null";
    }
}

}

std::string extendedJSON(const bson_t *document)
{
    std::string out;
    appendDocument(out, bson_get_data(document), document->len);
    return out;
}

std::string extendedJSON(const bson_iter_t &element)
{
    std::string out;
    appendValue(out, element);
    return out;
}

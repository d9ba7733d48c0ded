#include "model/result/ColumnFormat.h"

#include "platform/text/NumberText.h"

#include <charconv>
#include <cstring>

using Kind = DatabaseValue::Kind;

QString fromUtf8(std::string_view bytes)
{
    QString text = QString::fromUtf8(bytes.data(), qsizetype(bytes.size()));
    return bytes.starts_with("\xEF\xBB\xBF") ? text.prepend(QChar::ByteOrderMark) : text;
}

namespace {

template <auto make> DatabaseValue decodeText(std::string_view bytes) { return make(fromUtf8(bytes)); }

/// MySQL's ZEROFILL pads.
std::string_view unpadded(std::string_view number)
{
    while (number.size() > 1 && number[0] == '0' && number[1] != '.')
        number.remove_prefix(1);
    return number;
}

std::optional<VerbatimCell> verbatimExactNumber(std::string_view bytes)
{
    const std::string_view number = unpadded(bytes);
    return VerbatimCell { isPlainDecimal(number) ? Kind::decimal : Kind::text, number };
}

/// Each server has its own way to write "3", "1e+15" and "NaN", and reads its own digits back as the same number.
std::optional<VerbatimCell> verbatimFloatingPoint(std::string_view bytes)
{
    const std::string_view number = unpadded(bytes);
    const size_t mark = number.find('e');
    const bool isFinite
        = isPlainDecimal(number.substr(0, mark)) && (mark == number.npos || parseInteger(number.substr(mark + 1)));
    return VerbatimCell { isFinite ? Kind::decimal : Kind::text, number };
}

template <auto verbatim> DatabaseValue decodeNumber(std::string_view bytes)
{
    const auto [kind, text] = *verbatim(bytes);
    return kind == Kind::decimal ? DatabaseValue::decimal(fromUtf8(text)) : DatabaseValue::text(fromUtf8(text));
}

constexpr auto decodeExactNumber = decodeNumber<verbatimExactNumber>;

DatabaseValue decodeInteger(std::string_view bytes)
{
    const auto number = parseInteger(bytes);
    return number ? DatabaseValue::integer(*number) : decodeExactNumber(bytes);
}

DatabaseValue decodeData(std::string_view bytes)
{
    return DatabaseValue::data(QByteArray(bytes.data(), qsizetype(bytes.size())));
}

template <Kind kind> std::optional<VerbatimCell> alwaysVerbatim(std::string_view bytes)
{
    return VerbatimCell { kind, bytes };
}

std::optional<VerbatimCell> verbatimInteger(std::string_view bytes)
{
    const bool isPadded = bytes.size() > 1 && (bytes.starts_with('0') || bytes.starts_with("-0") || bytes[0] == '+');
    if (isPadded)
        return std::nullopt;
    return parseInteger(bytes) ? VerbatimCell { Kind::integer, bytes } : verbatimExactNumber(bytes);
}

template <typename T> T readRaw(std::string_view bytes)
{
    T value;
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}

template <typename T> void appendRaw(std::string &bytes, Kind kind, T value)
{
    appendTagged(bytes, kind, { reinterpret_cast<const char *>(&value), sizeof value });
}

DatabaseValue decodeTagged(std::string_view bytes)
{
    const std::string_view payload = bytes.substr(1);
    switch (Kind(bytes[0])) {
    case Kind::null: break;
    case Kind::text: return ColumnFormat::text.decode(payload);
    case Kind::integer: return ColumnFormat::integer.decode(payload);
    case Kind::double_: return DatabaseValue::double_(readRaw<double>(payload));
    case Kind::decimal: return DatabaseValue::decimal(fromUtf8(payload));
    case Kind::boolean: return DatabaseValue::boolean(readRaw<bool>(payload));
    case Kind::date: return DatabaseValue::date(Timestamp(Timestamp::duration(readRaw<qint64>(payload))));
    case Kind::data: return decodeData(payload);
    case Kind::json: return ColumnFormat::json.decode(payload);
    case Kind::uuid: return ColumnFormat::uuid.decode(payload);
    case Kind::array: return ColumnFormat::array.decode(payload);
    }
    return {};
}

std::optional<VerbatimCell> verbatimTagged(std::string_view bytes)
{
    const auto kind = Kind(bytes[0]);
    if (kind == Kind::double_ || kind == Kind::boolean || kind == Kind::date || kind == Kind::data)
        return std::nullopt;
    return VerbatimCell { kind, bytes.substr(1) };
}

}

constinit const ColumnFormat ColumnFormat::text { decodeText<DatabaseValue::text>, alwaysVerbatim<Kind::text> };
constinit const ColumnFormat ColumnFormat::json { decodeText<DatabaseValue::json>, alwaysVerbatim<Kind::json> };
constinit const ColumnFormat ColumnFormat::uuid { decodeText<DatabaseValue::uuid>, alwaysVerbatim<Kind::uuid> };
constinit const ColumnFormat ColumnFormat::array { decodeText<DatabaseValue::array>, alwaysVerbatim<Kind::array> };
constinit const ColumnFormat ColumnFormat::integer { decodeInteger, verbatimInteger };
constinit const ColumnFormat ColumnFormat::double_ { .decode = decodeNumber<verbatimFloatingPoint>,
                                                     .verbatim = verbatimFloatingPoint,
                                                     .magnitude = parseDouble };
constinit const ColumnFormat ColumnFormat::exactNumber { decodeExactNumber, verbatimExactNumber };
constinit const ColumnFormat ColumnFormat::data { decodeData };
constinit const ColumnFormat ColumnFormat::tagged { .decode = decodeTagged, .verbatim = verbatimTagged };

void appendTagged(std::string &bytes, Kind kind, std::string_view payload)
{
    bytes += char(kind);
    bytes += payload;
}

void appendTagged(std::string &bytes, const DatabaseValue &value)
{
    switch (const Kind kind = value.kind()) {
    case Kind::null: return;
    case Kind::integer: {
        char digits[20];
        return appendTagged(bytes, kind, { digits, std::to_chars(digits, std::end(digits), value.asInteger()).ptr });
    }
    case Kind::double_: return appendRaw(bytes, kind, value.asDouble());
    case Kind::boolean: return appendRaw(bytes, kind, value.asBoolean());
    case Kind::date: return appendRaw(bytes, kind, value.asDate().time_since_epoch().count());
    case Kind::data: return appendTagged(bytes, kind, { value.asData().begin(), value.asData().end() });
    case Kind::text:
    case Kind::decimal:
    case Kind::json:
    case Kind::uuid:
    case Kind::array: return appendTagged(bytes, kind, value.asText().toStdString());
    }
}

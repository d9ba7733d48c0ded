/*
 * Maps what a result column's metadata says to a type name and to the ColumnFormat that reads its
 * cells. Both functions start from field.type; the format also depends on flags, length and
 * character set, because one protocol type can cover cells that need different reading. The
 * helpers above them decode bits and byte strings, deciding cell by cell where the metadata cannot
 * settle it. Nothing here keeps state.
 */
#include "engines/sql/mysql/MySQLColumns.h"

#include "engines/sql/Magnitudes.h"
#include "platform/text/NumberText.h"

#include <utility>

namespace {

// Strings and blobs share their type codes between text and raw bytes, so this value in charsetnr
// is what tells the two apart.
constexpr unsigned binaryCharacterSet = 63;

/// A column gives the bit itself, an expression such as MAX its digit.
DatabaseValue decodeBit(std::string_view bytes) { return DatabaseValue::boolean(bytes == "\1" || bytes == "1"); }

// The bytes come with the highest first: 0x01 0x02 gives 1 << 8 | 2 = 258. A 64-bit value with its
// top bit set exceeds qint64 and falls through to the bytes.
DatabaseValue decodeBits(std::string_view bytes)
{
    quint64 number = 0;
    for (const uchar byte : bytes)
        number = number << 8 | byte;
    // What no integer holds stays bytes: written back as a text of digits it would be other bits.
    return std::in_range<qint64>(number) ? DatabaseValue::integer(qint64(number)) : ColumnFormat::data.decode(bytes);
}

// Tab, line feed and carriage return pass, other control characters do not, so a single NUL byte
// makes the cell data. An empty cell counts as readable.
bool isReadableText(std::string_view bytes)
{
    const auto isControl
        = [](uchar byte) { return (byte < ' ' && byte != '\t' && byte != '\n' && byte != '\r') || byte == 0x7F; };
    return std::ranges::none_of(bytes, isControl) && QByteArrayView(bytes).isValidUtf8();
}

// The choice is made for each cell, so one column can hold both text and data. verbatimBinary has
// to apply the same test, or a cell decoded as data would get a verbatim text.
DatabaseValue decodeBinary(std::string_view bytes)
{
    return (isReadableText(bytes) ? ColumnFormat::text : ColumnFormat::data).decode(bytes);
}

std::optional<VerbatimCell> verbatimBinary(std::string_view bytes)
{
    return isReadableText(bytes) ? ColumnFormat::text.verbatim(bytes) : std::nullopt;
}

constexpr ColumnFormat binaryFormat { .decode = decodeBinary, .verbatim = verbatimBinary, .showsBytesAsText = true };

// Cells stay text in display and copy, and only the magnitude is numeric: a padded "00420" keeps
// its zeros while parseDouble makes 420 of it.
ColumnFormat textSortedBy(decltype(ColumnFormat::magnitude) magnitude)
{
    return { .decode = ColumnFormat::text.decode, .verbatim = ColumnFormat::text.verbatim, .magnitude = magnitude };
}

}

QString mySQLTypeName(const MYSQL_FIELD &field)
{
    switch (field.type) {
    case MYSQL_TYPE_DECIMAL:
    case MYSQL_TYPE_NEWDECIMAL: return "decimal";
    case MYSQL_TYPE_TINY: return "tinyint";
    case MYSQL_TYPE_SHORT: return "smallint";
    case MYSQL_TYPE_INT24: return "mediumint";
    case MYSQL_TYPE_LONG: return "int";
    case MYSQL_TYPE_LONGLONG: return "bigint";
    case MYSQL_TYPE_FLOAT: return "float";
    case MYSQL_TYPE_DOUBLE: return "double";
    case MYSQL_TYPE_NULL: return "null";
    case MYSQL_TYPE_TIMESTAMP:
    case MYSQL_TYPE_TIMESTAMP2: return "timestamp";
    case MYSQL_TYPE_DATE: return "date";
    case MYSQL_TYPE_TIME:
    case MYSQL_TYPE_TIME2: return "time";
    case MYSQL_TYPE_DATETIME:
    case MYSQL_TYPE_DATETIME2: return "datetime";
    case MYSQL_TYPE_YEAR: return "year";
    case MYSQL_TYPE_VARCHAR:
    case MYSQL_TYPE_VAR_STRING:
    case MYSQL_TYPE_STRING: return "varchar";
    case MYSQL_TYPE_BIT: return "bit";
    case MYSQL_TYPE_JSON: return "json";
    case MYSQL_TYPE_ENUM: return "enum";
    case MYSQL_TYPE_SET: return "set";
    case MYSQL_TYPE_TINY_BLOB:
    case MYSQL_TYPE_MEDIUM_BLOB:
    case MYSQL_TYPE_LONG_BLOB:
    case MYSQL_TYPE_BLOB: return "blob";
    default: return "unknown";
    }
}

ColumnFormat mySQLColumnFormat(const MYSQL_FIELD &field)
{
    switch (field.type) {
    case MYSQL_TYPE_DECIMAL:
    case MYSQL_TYPE_NEWDECIMAL: return ColumnFormat::exactNumber;
    case MYSQL_TYPE_TINY:
    case MYSQL_TYPE_SHORT:
    case MYSQL_TYPE_INT24:
    case MYSQL_TYPE_LONG:
    // Padded integers are codes, such as a postcode, whose zeros belong to them.
    case MYSQL_TYPE_LONGLONG: return field.flags & ZEROFILL_FLAG ? textSortedBy(parseDouble) : ColumnFormat::integer;
    case MYSQL_TYPE_FLOAT:
    case MYSQL_TYPE_DOUBLE: return ColumnFormat::double_;
    // In the session's time zone or in none, so no points in time.
    case MYSQL_TYPE_TIMESTAMP:
    case MYSQL_TYPE_DATETIME:
    case MYSQL_TYPE_DATE:
    case MYSQL_TYPE_YEAR: return ColumnFormat::text;
    case MYSQL_TYPE_TIME: return textSortedBy(Magnitudes::ofDuration);
    // The length of a BIT column counts bits, so BIT(1) becomes a boolean and wider ones a number.
    case MYSQL_TYPE_BIT:
        if (field.length == 1)
            return { decodeBit };
        // The flag marks an expression, whose bits come as decimal digits.
        return field.flags & BINARY_FLAG ? ColumnFormat::integer : ColumnFormat { decodeBits };
    case MYSQL_TYPE_JSON: return ColumnFormat::json;
    // Strings, blobs, enums and sets end up here, as does a type the switch does not list.
    default: return field.charsetnr == binaryCharacterSet ? binaryFormat : ColumnFormat::text;
    }
}

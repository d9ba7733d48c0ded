/*
 * Reads typed text into a typed value by the words of the column's type, and turns values back
 * into text and into hash codes. The type checks of `parse` run in a fixed order and the first
 * that fits decides; a text that does not convert is kept as `text`, unchanged. Most hash codes
 * are made from the text form, so what changes `description` changes them too.
 */
#include "model/result/DatabaseValue.h"

#include "platform/text/NumberText.h"

#include <QHash>
#include <QRegularExpression>
#include <QStringList>

namespace {

std::optional<bool> parseBoolean(const QString &typed)
{
    if (QStringList { "true", "t", "yes", "1" }.contains(typed, Qt::CaseInsensitive))
        return true;
    if (QStringList { "false", "f", "no", "0" }.contains(typed, Qt::CaseInsensitive))
        return false;
    return std::nullopt;
}

/// As a copied cell writes them: "\x01abff".
std::optional<QByteArray> parseBytes(const QString &typed)
{
    // Only whole pairs of digits match, because `fromHex` skips characters that are no digits
    // instead of failing. A bare "\x" matches too and gives an empty array.
    static const QRegularExpression form(R"(\A\\x([0-9A-Fa-f]{2})*\z)");
    return form.match(typed).hasMatch() ? std::optional(QByteArray::fromHex(typed.mid(2).toLatin1())) : std::nullopt;
}

}

DatabaseValue DatabaseValue::parse(const QString &typed, const QString &columnType)
{
    // Whole words only: "007" is no number in a domain named print_code, nor is "5" in an interval.
    static const QRegularExpression separators(R"([\s(])");
    const QString type = columnType.toLower();
    // "numeric(10,2)" becomes "numeric" and "10,2)", so a size does not hide the type's name.
    const QStringList words = type.split(separators);
    const auto isOneOf = [&words](std::initializer_list<const char *> names) {
        return std::ranges::any_of(names, [&words](const char *name) { return words.contains(name); });
    };
    const std::string utf8 = typed.toStdString();
    const auto orText = [&typed](auto make, const auto &parsed) { return parsed ? make(*parsed) : text(typed); };

    // Arrays come first: "numeric(10,2)[]" also has the word "numeric" and would be read as a
    // single number further down.
    if (type.endsWith("[]") || isOneOf({ "array" }))
        return array(typed);
    if (isOneOf({ "bool", "boolean" }))
        return orText(boolean, parseBoolean(typed));
    // Only the bare "bit": "bit(8)" passes all checks and stays `text`. Here "1" and "0" become
    // booleans before the integer is tried.
    if (type == "bit") {
        const auto truth = parseBoolean(typed);
        return truth ? boolean(*truth) : orText(integer, parseInteger(utf8));
    }
    // MySQL's BOOLEAN, which some fill with other numbers.
    if (const auto truth = parseBoolean(typed); truth && isOneOf({ "tinyint" }))
        return integer(*truth);
    // A `tinyint` gets this far only with a text that is no boolean, such as "5"; "1" and "true"
    // have both become the integer 1.
    if (isOneOf({ "int", "integer", "tinyint", "smallint", "mediumint", "bigint", "int2", "int4", "int8", "serial",
                  "bigserial" }))
        return orText(integer, parseInteger(utf8));
    if (isOneOf({ "float", "float4", "float8", "double", "real" }))
        return orText(double_, parseDouble(utf8));
    // The digits stay as typed, so "407.60" keeps its last zero, which a double would lose.
    if (isOneOf({ "numeric", "decimal", "number" }))
        return isPlainDecimal(utf8) ? decimal(typed) : text(typed);
    if (isOneOf({ "json", "jsonb" }))
        return json(typed);
    if (isOneOf({ "uuid" }))
        return uuid(typed);
    if (isOneOf({ "bytea", "binary", "varbinary", "blob", "tinyblob", "mediumblob", "longblob" }))
        return orText(data, parseBytes(typed));
    return text(typed);
}

QString DatabaseValue::description() const
{
    // The kinds that break out hold a QString. A new kind with another payload needs its own case,
    // or `asText` throws.
    switch (m_kind) {
    case Kind::null: return QStringLiteral("NULL");
    case Kind::integer: return QString::number(asInteger());
    case Kind::double_: return doubleText(asDouble());
    case Kind::boolean: return asBoolean() ? QStringLiteral("true") : QStringLiteral("false");
    case Kind::date: return iso8601Text(asDate());
    case Kind::data: return QString::number(asData().size()) + " bytes";
    case Kind::text:
    case Kind::decimal:
    case Kind::json:
    case Kind::uuid:
    case Kind::array: break;
    }
    return asText();
}

std::optional<QString> DatabaseValue::nonNullDescription() const
{
    // Tells a NULL from a text cell that reads "NULL"; `description` gives the same for both.
    return isNull() ? std::nullopt : std::optional(description());
}

size_t qHash(const DatabaseValue &value, size_t seed)
{
    using Kind = DatabaseValue::Kind;
    // Equal values must get equal hashes. Bytes are hashed themselves, since their description
    // tells only the size and would be the same for all of one length. The kind is mixed in so
    // that the integer 5 and the text "5" differ.
    switch (value.kind()) {
    case Kind::double_: return qHash(value.asDouble(), seed); // the same for 0.0 and -0.0
    case Kind::data: return qHash(value.asData(), seed);
    default: return qHashMulti(seed, int(value.kind()), value.description());
    }
}

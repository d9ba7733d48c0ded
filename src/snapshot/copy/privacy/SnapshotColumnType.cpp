/*
 * Turns the type names, sizes and enum values of a column definition into the facts that
 * substitutes depend on: a family, whether the column is an array, and the limits of its values.
 * The constructor does all the parsing once, and its steps build on each other, since digits,
 * neutral value and character limit hang on the family settled before them. Whether a rule suits
 * the column or redaction is possible is later read from those results.
 */
#include "snapshot/copy/privacy/SnapshotColumnType.h"

#include "model/sql/CanonicalSQL.h"

#include <QRegularExpression>

namespace {

using Type = SnapshotColumnType;

const QHash<QString, qint64> &integerMaxima()
{
    // Serves twice: `familyOf` takes a name found here for an integer, and the constructor reads
    // the maximum from it. An oid is absent, so it falls back to INT32_MAX there.
    static const QHash<QString, qint64> maxima { { "smallint", INT16_MAX },
                                                 { "integer", INT32_MAX },
                                                 { "bigint", INT64_MAX } };
    return maxima;
}

/// An extension's type is named with its schema unless that is on the search path.
QString withoutSchema(const QString &name) { return name.sliced(name.lastIndexOf('.') + 1); }

bool isCitext(const QString &name) { return withoutSchema(name) == "citext"; }

Type::Family familyOf(const QString &name)
{
    static const QHash<QString, Type::Family> families {
        { "text", Type::text },
        { "varchar", Type::text },
        { "char", Type::text },
        { "bpchar", Type::text },
        { "name", Type::text },
        { "oid", Type::integer },
        { "numeric", Type::numeric },
        { "decimal", Type::numeric },
        { "money", Type::numeric },
        { "real", Type::floatingPoint },
        { "double precision", Type::floatingPoint },
        { "uuid", Type::uuid },
        { "boolean", Type::boolean },
        { "bytea", Type::bytea },
        { "json", Type::json },
        { "jsonb", Type::json },
        { "xml", Type::xml },
        { "hstore", Type::hstore },
        { "record", Type::record },
        { "inet", Type::network },
        { "cidr", Type::network },
        { "macaddr", Type::macAddress },
        { "macaddr8", Type::macAddress },
        { "date", Type::date },
        { "time", Type::time },
        { "time with time zone", Type::time },
        { "time without time zone", Type::time },
        { "tsvector", Type::tsvector },
    };
    if (integerMaxima().contains(name))
        return Type::integer;
    if (name.contains("timestamp"))
        return Type::timestamp;
    return isCitext(name) ? Type::text : families.value(withoutSchema(name), Type::other);
}

QString neutralValueOf(const QString &name)
{
    static const QHash<QString, QString> values {
        { "interval", "01:00" },    { "point", "(0,0)" },  { "line", "{1,0,0}" },    { "lseg", "((0,0),(0,0))" },
        { "box", "((0,0),(0,0))" }, { "path", "((0,0))" }, { "polygon", "((0,0))" }, { "circle", "<(0,0),0>" },
    };
    // "int4range" leaves the second group empty and gives "empty"; "int4multirange" captures
    // "multi" and gives "{}", the way PostgreSQL writes a multirange without ranges.
    static const QRegularExpression range("^(int4|int8|num|date|ts|tstz)(multi)?range$");
    if (const auto match = range.match(name); match.hasMatch())
        return match.capturedLength(2) > 0 ? "{}" : "empty";
    return values.value(name);
}

/// The catalog reports a negative scale as the eleven bits in which it is stored.
int signedScale(int scale) { return scale >= 1024 ? scale - 2048 : scale; }

}

SnapshotColumnType::SnapshotColumnType(const ColumnDefinition &column)
{
    const QString declared = column.dataType.toLower().trimmed();
    const QString underlying = column.underlyingDataType.value_or("").toLower().trimmed();
    isUserDefined = underlying == "user-defined";
    isArray = declared.endsWith("[]");
    name = isArray ? declared.chopped(2).trimmed() : declared;

    static const QRegularExpression sizes(R"(\((\d+)(?:,(-?\d+))?\))");
    // Where the underlying type says no more than "array" or "user-defined", the declared name has
    // to serve. Otherwise the underlying type wins, which is how a domain "email_address" over
    // "text" gets the family of text and is marked as a domain.
    const bool isGeneric = underlying.isEmpty() || underlying == "array" || underlying == "user-defined";
    const QString base
        = canonicalSQLType(QString(isGeneric ? name : underlying).remove(sizes), DatabaseType::postgresql);
    isDomain = !isGeneric && canonicalSQLType(QString(name).remove(sizes), DatabaseType::postgresql) != base;
    family = column.enumValues && !column.enumValues->isEmpty() ? enumeration : familyOf(base);
    integerMaximum = integerMaxima().value(base, INT32_MAX);
    hasTimeZone = base.contains("with time zone");
    ignoresCase = isCitext(base);

    // The catalog gives sizes for a column or its domain, but not for the elements of an array.
    const QRegularExpressionMatch size = sizes.match(name + underlying);
    // The catalog's precision comes first, then a size in the name: "numeric(10,2)" gives 10 and
    // 2, "numeric(10)" gives 10 and 0. A numeric without either keeps `digits` empty.
    if (family == numeric) {
        if (column.numericPrecision)
            digits = { *column.numericPrecision, signedScale(column.numericScale.value_or(0)) };
        else if (size.hasMatch())
            digits = { size.captured(1).toInt(), size.captured(2).toInt() };
        else if (base == "money")
            digits = { 10, 2 };
    }
    // Must precede the next two steps: a type of unknown name with a maximum length becomes text
    // and then gets a character limit instead of a neutral value. Bit strings have a length as
    // well but take no letters.
    if (family == other && column.characterMaximumLength && base != "bit" && base != "bit varying")
        family = text;
    if (family == other)
        neutralValue = neutralValueOf(base);
    if (family == text) {
        characterLimit = column.characterMaximumLength;
        if (!characterLimit && size.hasMatch())
            characterLimit = size.captured(1).toLongLong();
    }
}

// The listed families count even as arrays, so an array of jsonb is nested too.
bool SnapshotColumnType::isNested() const
{
    constexpr std::array families { json, xml, hstore, record };
    return std::ranges::count(families, family) > 0
        || (family == other && (isUserDefined || isArray || name == "point"));
}

bool SnapshotColumnType::allows(SnapshotSanitizationRule::Kind rule) const
{
    using Rule = SnapshotSanitizationRule;
    switch (rule) {
    case Rule::fakeEmail:
    case Rule::fakeName: return is(text);
    case Rule::fakePhone: return is(text) || is(integer) || is(numeric);
    case Rule::fakeIPAddress: return is(text) || is(network);
    case Rule::shiftDate: return is(text) || is(date) || family == timestamp;
    // Named one by one instead of by a default, so that a compiler can warn when a new kind is not
    // handled here.
    case Rule::preserve:
    case Rule::safeToPreserve:
    case Rule::redact:
    case Rule::null:
    case Rule::placeholder: break;
    }
    return true;
}

// An array can be written as an empty one whatever its elements are. An enum counts as well,
// though ColumnSanitizer has nothing to write for it and its substitutes come from
// `substitutionAmong`.
bool SnapshotColumnType::canBeRedacted() const { return isArray || family != other || !neutralValue.isEmpty(); }

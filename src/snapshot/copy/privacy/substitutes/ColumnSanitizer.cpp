/*
 * Replaces a value by what one rule makes of it and of the key. A call lets NULL and mostly also
 * empty text through, then checks that the rule suits the column, then branches by rule; a
 * redaction branches once more by family. Most substitutes are spelled from the digits of a digest
 * of the value, and nothing carries over from earlier calls, so equal values get equal results.
 * Where a rule that replaces has nothing fitting to write, SnapshotPrivacyError is thrown instead
 * of returning the original.
 */
#include "snapshot/copy/privacy/substitutes/ColumnSanitizer.h"

#include "snapshot/copy/privacy/substitutes/ShiftedDate.h"
#include "snapshot/copy/privacy/substitutes/Substitutes.h"

namespace {

using Kind = DatabaseValue::Kind;
using Rule = SnapshotSanitizationRule;
using Type = SnapshotColumnType;

/// Up to two weeks either way, and never none. All dates move alike, so the spans between them stay.
int dateShiftDays(const KeyedDigest &digest)
{
    // Two hexadecimal digits give 0 to 255, and % 29 - 14 brings them to -14 to 14. "0e" is 14 and
    // would mean no shift, so it becomes 7.
    const int days = int(digestNumber(digest.ofMessage("brindle.snapshot.date-shift"), 0, 2) % 29) - 14;
    return days == 0 ? 7 : days;
}

/// Counts code points, as PostgreSQL does.
QString truncateToCharacterLimit(const QString &text, qint64 limit)
{
    // The size in UTF-16 units is never below the number of code points, so text that passes this
    // test needs no conversion. Cutting in UTF-32 cannot split a surrogate pair.
    return text.size() <= limit ? text : QString::fromStdU32String(text.toStdU32String().substr(0, size_t(limit)));
}

/// With as many fields, all NULL. In the server's text for one, quotes protect the commas of its values.
QString emptyRecordLike(const QString &record)
{
    QString fields;
    bool isQuoted = false;
    // A backslash hides the character after it, and a doubled quote switches twice and so changes
    // nothing. `(7,"a,b",x)` has two commas outside quotes and gives `(,,)`.
    for (qsizetype place = 0; place < record.size(); ++place) {
        if (record[place] == '\\')
            ++place;
        else if (record[place] == '"')
            isQuoted = !isQuoted;
        else if (record[place] == ',' && !isQuoted)
            fields += ',';
    }
    return '(' + fields + ')';
}

bool isEmptyText(const DatabaseValue &value) { return value.kind() == Kind::text && value.asText().isEmpty(); }

}

// Relies on the order in which the members are declared: m_id takes the name before `column` is
// moved away, and m_type and m_dateShiftDays read members that are set by then.
ColumnSanitizer::ColumnSanitizer(const QByteArray &key, SnapshotSanitizationRule rule, const SnapshotTableID &table,
                                 ColumnDefinition column, qint64 characterLimit)
    : m_digest(key),
      m_rule(std::move(rule)),
      m_id { table, column.name },
      m_column(std::move(column)),
      m_type(m_column),
      m_limit(characterLimit),
      m_dateShiftDays(dateShiftDays(m_digest))
{
}

DatabaseValue ColumnSanitizer::operator()(const DatabaseValue &value) const
{
    // An empty text tells nothing and stays, except under the two rules that write the same for
    // whatever they find. NULL stays under each rule.
    if (value.isNull() || (isEmptyText(value) && m_rule.kind != Rule::null && m_rule.kind != Rule::placeholder))
        return value;
    // After the return above, so a rule that does not fit throws only when there is a value to
    // replace.
    validateRule();
    switch (m_rule.kind) {
    case Rule::fakeEmail: return DatabaseValue::text(Substitutes::fakeEmail(m_digest(value, "email"), m_limit));
    case Rule::fakeName: return DatabaseValue::text(Substitutes::fakeName(m_digest(value, "person-name"), m_limit));
    case Rule::fakePhone: return fakePhone(value);
    case Rule::fakeIPAddress:
        return DatabaseValue::text(
            Substitutes::fakeIPAddress(m_digest(value, "ip-address"), value.description(), m_limit));
    case Rule::shiftDate: return shiftDate(value);
    case Rule::redact: return redact(value);
    case Rule::null: return DatabaseValue::null();
    case Rule::placeholder: return placeholder(value);
    case Rule::preserve:
    case Rule::safeToPreserve: break;
    }
    return value;
}

void ColumnSanitizer::validateRule() const
{
    if (m_rule.kind == Rule::null && !m_column.isNullable)
        throw SnapshotPrivacyError::nullNotAllowed(m_id);
    if (m_type.allows(m_rule.kind))
        return;
    if (m_type.family == Type::enumeration)
        refuse("enum values are schema-defined and cannot use " + rawValue(m_rule.kind));
    refuse("rule " + rawValue(m_rule.kind) + " is incompatible with PostgreSQL type " + m_column.dataType);
}

DatabaseValue ColumnSanitizer::fakePhone(const DatabaseValue &value) const
{
    if (m_type.is(Type::numeric))
        return DatabaseValue::text(Substitutes::redactedNumeric(m_digest(value, "phone-numeric"), m_type.digits));
    const QString digits = Substitutes::fakePhone(m_digest(value, "phone"), value.description(), m_limit);
    // The remainder keeps the number below the column's maximum: for a smallint, 5550123 % 32767
    // is 12500.
    return m_type.is(Type::integer) ? DatabaseValue::integer(digits.toLongLong() % m_type.integerMaximum)
                                    : DatabaseValue::text(digits);
}

DatabaseValue ColumnSanitizer::shiftDate(const DatabaseValue &value) const
{
    const bool isWithoutZone = m_type.is(Type::timestamp) && !m_type.hasTimeZone;
    const auto shifted = shiftedDateText(value.description(), m_dateShiftDays, isWithoutZone);
    // Where no shifted text comes back, the value is redacted, so that it does not pass unchanged.
    return shifted ? textWithinLimit(*shifted) : redact(value);
}

DatabaseValue ColumnSanitizer::placeholder(const DatabaseValue &value) const
{
    // The kind of the value decides before the type of the column does. `isArray` catches arrays
    // that arrive as another kind, and only plain text is cut to the limit.
    if (value.kind() == Kind::json)
        return DatabaseValue::json(m_rule.text);
    if (value.kind() == Kind::uuid)
        return DatabaseValue::uuid(m_rule.text);
    if (value.kind() == Kind::array || m_type.isArray)
        return DatabaseValue::array(m_rule.text);
    return textWithinLimit(m_rule.text);
}

DatabaseValue ColumnSanitizer::redact(const DatabaseValue &value) const
{
    return m_type.isArray ? redactArray(value) : redactSingle(value);
}

DatabaseValue ColumnSanitizer::redactArray(const DatabaseValue &value) const
{
    // The substitutes of these need no quotes. An empty array fits all others.
    constexpr std::array elements {
        Type::text, Type::integer, Type::numeric, Type::uuid, Type::boolean, Type::network
    };
    const bool isPlain = std::ranges::count(elements, m_type.family) > 0;
    // The digest covers the whole array and makes a single element, so the substitute does not
    // tell how many there were.
    return DatabaseValue::array('{' + (isPlain ? redactSingle(value).description() : QString()) + '}');
}

DatabaseValue ColumnSanitizer::redactSingle(const DatabaseValue &value) const
{
    using namespace Substitutes;
    // The label goes into the digest, so changing one changes all substitutes made under it, and
    // they no longer match those of earlier runs with the same key.
    const char *label = "redact";
    if (m_type.family == Type::numeric)
        label = "redact-numeric";
    else if (m_type.family == Type::network)
        label = m_type.isArray ? "redact-array-ip" : "redact-ip";
    const QString digest = m_digest(value, label);

    switch (m_type.family) {
    case Type::text:
    case Type::tsvector: return DatabaseValue::text(redactedText(digest, m_limit));
    // Fifteen digits are 60 bits and fit a qint64. The remainder lies between 0 and one less than
    // the maximum.
    case Type::integer: return DatabaseValue::integer(digestNumber(digest, 0, 15) % m_type.integerMaximum);
    case Type::numeric: return DatabaseValue::text(redactedNumeric(digest, m_type.digits));
    // Thirteen digits are 52 bits, which a double holds exactly.
    case Type::floatingPoint: return DatabaseValue::double_(double(digestNumber(digest, 0, 13)));
    case Type::uuid: return DatabaseValue::uuid(redactedUUID(digest));
    case Type::boolean: return DatabaseValue::boolean(false); // one for each would give the originals away
    case Type::bytea: return DatabaseValue::data(digest.first(16).toLatin1());
    case Type::json: return DatabaseValue::json(R"({"redacted":")" + digest.first(16) + R"("})");
    case Type::xml: return DatabaseValue::text("<redacted>" + digest.first(16) + "</redacted>");
    case Type::hstore: return DatabaseValue::text("redacted=>" + digest.first(16));
    // The server rejects a row with the wrong number of fields, so that number is taken from the
    // original.
    case Type::record: return DatabaseValue::text(emptyRecordLike(value.description()));
    case Type::network: return DatabaseValue::text(fakeIPAddress(digest, value.description(), noLimit));
    case Type::macAddress: return DatabaseValue::text(redactedMACAddress(digest, value.description()));
    case Type::date: return DatabaseValue::text(redactedDate(digest));
    case Type::time: return DatabaseValue::text(redactedTime(digest));
    case Type::timestamp:
        return DatabaseValue::text(redactedDate(digest) + ' ' + redactedTime(digest)
                                   + (m_type.hasTimeZone ? "+00" : ""));
    case Type::other:
        if (!m_type.neutralValue.isEmpty())
            return DatabaseValue::text(m_type.neutralValue);
        break;
    // Digits cannot spell an enum value, so it is refused here. SnapshotSanitizer picks from the
    // enum's own list before, where that holds several.
    case Type::enumeration: break;
    }
    refuse("PostgreSQL type " + m_column.dataType + " has no safe deterministic redaction encoder");
}

DatabaseValue ColumnSanitizer::textWithinLimit(const QString &text) const
{
    return DatabaseValue::text(truncateToCharacterLimit(text, m_limit));
}

void ColumnSanitizer::refuse(const QString &reason) const
{
    throw SnapshotPrivacyError::unsupportedSanitization(m_id, reason);
}

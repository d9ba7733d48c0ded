#include "snapshot/copy/privacy/substitutes/ShapedSubstitutes.h"

#include "platform/json/Json.h"
#include "snapshot/copy/privacy/substitutes/Substitutes.h"

#include <QDate>
#include <QRegularExpression>

using Rule = SnapshotSanitizationRule;
using Type = SnapshotColumnType;

namespace {

/// A few originals may share a short shape, and then it takes many attempts until each has its own.
constexpr int mostAttempts = 2000;

/// The part of a digest that belongs to a place in a text.
int chanceAt(const QString &digest, qsizetype place) { return int(digestNumber(digest, place * 5 % 57, 7)); }

QString shapedText(const QString &original, const QString &digest)
{
    static const QRegularExpression hexadecimal("^[0-9a-f]{8,}$", QRegularExpression::CaseInsensitiveOption);
    const int letters = hexadecimal.match(original).hasMatch() ? 6 : 26;
    QString text;
    bool hasDigit = false;
    for (qsizetype place = 0; const char32_t character : original.toStdU32String()) {
        const int chance = chanceAt(digest, place++);
        if (QChar::isDigit(character)) {
            // A number that begins with 0 is often none.
            const bool mayBeZero = std::exchange(hasDigit, true) || character == U'0';
            text += QChar(u'0' + (mayBeZero ? chance % 10 : chance % 9 + 1));
        } else if (QChar::isLetterOrNumber(character)) {
            text += QChar((QChar::isUpper(character) ? u'A' : u'a') + chance % letters);
        } else {
            text += QString::fromUcs4(&character, 1);
        }
    }
    return text;
}

/// "{SSHA}", "$2b$12$", "$6$rounds=5000$", "pbkdf2_sha256$260000$": the scheme of a hash and its cost, which checks ask
/// for. Any other text in such places may be secret, as the salt that follows is.
qsizetype hashPrefixLength(const QString &text)
{
    static const QRegularExpression prefix(
        R"(^(\{(?i:s?(md5|sha-?\d{0,3})|(md5-|sha\d{3}-|blf-|b|s)?crypt|pbkdf2|argon2(id?|d)?)\})?)"
        R"((\$([156PHS]|apr1)\$(rounds=\d+\$)?|\$2[abxy]?\$\d\d\$|\$y\$j\w\w\$|\$?pbkdf2[_-]sha\d{1,3}\$\d+\$|)"
        R"(\$(argon2(id?|d)|scrypt)\$(v=\d+\$)?([a-z]{1,2}=\d+,?)+\$)?)");
    return prefix.match(text).capturedLength();
}

/// No country code and no area code begins with 999 or 000. A short number could be one that is dialled locally.
QString shapedPhone(const QString &original, const QString &digest)
{
    const qsizetype digits = std::ranges::count_if(original, [](QChar each) { return each.isDigit(); });
    QString phone = shapedText(original, digest);
    for (int count = 0; QChar & character : phone) {
        if (!character.isDigit())
            continue;
        const bool isFull = original.startsWith('+') || digits >= 10;
        const QChar first = original[original.indexOf(QRegularExpression("\\d"))];
        character = isFull && first != u'0' ? u'9' : u'0';
        if (++count == 3)
            break;
    }
    return phone;
}

bool isEmail(const QString &text)
{
    static const QRegularExpression address(R"(^[^@\s]+@[^@\s]+$)");
    return address.match(text).hasMatch();
}

std::optional<QString> shapedLine(const QString &original, Rule::Kind rule, const QString &digest, int attempt)
{
    if (rule == Rule::shiftDate)
        return std::nullopt;
    if (rule == Rule::fakeIPAddress)
        return Substitutes::fakeIPAddress(digest, original, Substitutes::noLimit);
    if (isEmail(original)) {
        const QString more = attempt > 20 ? digest.last(8) : QString(); // few people have a name of one letter
        return shapedText(original.section('@', 0, 0), digest) + more + "@example.test";
    }
    if (rule == Rule::fakeEmail)
        return std::nullopt;
    if (rule == Rule::fakePhone || original.startsWith('+'))
        return shapedPhone(original, digest);
    const qsizetype prefix = hashPrefixLength(original);
    return original.first(prefix) + shapedText(original.sliced(prefix), digest);
}

/// What hangs on an object's keys is not known, so of an object nothing stays.
Json shapedJson(const Json &original, const QString &digest)
{
    if (original.is_array()) {
        Json list = Json::array();
        for (const Json &element : original)
            list.push_back(shapedJson(element, digest));
        return list;
    }
    if (original.is_string())
        return shapedText(QString::fromStdString(original.get<std::string>()), digest).toStdString();
    if (original.is_number())
        return digestNumber(digest, 0, 6);
    if (original.is_object())
        return parseJson(R"({"redacted":")" + digest.first(16).toUtf8() + R"("})");
    return original;
}

QString anyDay(const QString &digest)
{
    return QDate(1900, 1, 1).addDays(digestNumber(digest, 0, 8) % 36'500).toString(Qt::ISODate);
}

std::optional<DatabaseValue> shaped(const DatabaseValue &value, Rule::Kind rule, const Type &type,
                                    const QString &digest, int attempt)
{
    const QString original = value.description();
    if (type.isArray) {
        if (type.family != Type::text)
            return std::nullopt;
        static const QRegularExpression element(R"("(?:[^"\\]|\\.)*"|[^{},"]+)");
        QString list;
        qsizetype end = 0;
        for (const QRegularExpressionMatch &match : element.globalMatch(original)) {
            list += original.sliced(end, match.capturedStart() - end);
            list += match.captured() == "NULL" ? match.captured() : shapedText(match.captured(), digest);
            end = match.capturedEnd();
        }
        return DatabaseValue::array(list + original.sliced(end));
    }
    switch (type.family) {
    case Type::text:
        if (const auto line = shapedLine(original, rule, digest, attempt))
            return DatabaseValue::text(*line);
        break;
    case Type::integer: {
        const QString number = rule == Rule::fakePhone ? shapedPhone(original, digest) : shapedText(original, digest);
        bool fits = false;
        const qint64 integer = number.toLongLong(&fits);
        return DatabaseValue::integer(fits && std::abs(integer) <= type.integerMaximum
                                          ? integer
                                          : digestNumber(digest, 0, 15) % type.integerMaximum);
    }
    case Type::numeric:
        if (original.contains(QRegularExpression("^-?[\\d.]+$")))
            return DatabaseValue::text(shapedText(original, digest));
        break;
    case Type::network: return DatabaseValue::text(Substitutes::fakeIPAddress(digest, original, Substitutes::noLimit));
    case Type::bytea:
        if (value.kind() == DatabaseValue::Kind::data) {
            const QByteArray bytes = QByteArray::fromHex(digest.toLatin1());
            const qsizetype size = value.asData().size();
            return DatabaseValue::data(bytes.repeated(size / bytes.size() + 1).first(size));
        }
        break;
    case Type::json:
        if (const Json document = parseJson(original.toUtf8()); !document.is_object())
            return DatabaseValue::json(QString::fromUtf8(jsonBytes(shapedJson(document, digest))));
        break;
    case Type::date: return DatabaseValue::text(anyDay(digest));
    case Type::timestamp:
        return DatabaseValue::text(anyDay(digest) + ' ' + Substitutes::redactedTime(digest.sliced(8))
                                   + (type.hasTimeZone ? "+00" : ""));
    default: break;
    }
    return std::nullopt;
}

QString identityOf(const DatabaseValue &value)
{
    const bool isBytes = value.kind() == DatabaseValue::Kind::data;
    return isBytes ? QString::fromLatin1(value.asData().toHex()) : value.description().toLower();
}

}

std::optional<DatabaseValue> ShapedSubstitutes::operator()(const DatabaseValue &value, Rule::Kind rule,
                                                           const Type &type, qint64 characterLimit)
{
    const QString original = identityOf(value);
    if (std::ranges::none_of(original, [](QChar each) { return each.isLetterOrNumber() || each.isSurrogate(); }))
        return value; // "--" and "[]" tell nothing
    const QString key = QString("%1 %2 %3 ").arg(type.family).arg(type.isArray).arg(rule)
        + (type.family == Type::text ? value.description() : original);
    if (const auto known = m_substitutes.constFind(key); known != m_substitutes.cend())
        return *known;
    std::optional<DatabaseValue> substitute;
    for (int attempt = 0; attempt < mostAttempts; ++attempt) {
        substitute = shaped(value, rule, type, m_digest(value, "shape" + QByteArray::number(attempt)), attempt);
        if (!substitute)
            break;
        const QString text = identityOf(*substitute);
        if (type.is(Type::text) && text.size() > characterLimit) {
            substitute.reset();
            break;
        }
        if (text != original && !m_taken.contains(text)) {
            m_taken.insert(text);
            break;
        }
    }
    if (substitute && identityOf(*substitute) == original)
        substitute.reset();
    m_substitutes.insert(key, substitute);
    return substitute;
}

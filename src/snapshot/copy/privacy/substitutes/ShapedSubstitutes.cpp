/*
 * Makes substitutes that keep the form of their originals, for columns that refuse the usual ones.
 * A SubstituteShape takes words, patterns and bounds from the schema's lists once;
 * ShapedSubstitutes then tries one digest after another until `shaped` yields a candidate that
 * differs from the original, passes the patterns and is not taken. Answers, taken texts and
 * hopeless shapes are remembered from call to call, so a repeated value gets its first answer, but
 * which value gets a contested substitute depends on their order. An empty result leaves the
 * caller to its usual substitute.
 */
#include "snapshot/copy/privacy/substitutes/ShapedSubstitutes.h"

#include "platform/json/Json.h"
#include "snapshot/copy/privacy/substitutes/Substitutes.h"

#include <QDate>
#include <QRegularExpression>
#include <cmath>

using Rule = SnapshotSanitizationRule;
using Type = SnapshotColumnType;

namespace {

/// A few originals may share a short shape, and then it takes many attempts until each has its own.
constexpr int mostAttempts = 2000;
/// Once one of the same shape and length has looked in vain for its own.
constexpr int attemptsWhereFewAreLeft = 50;

/// The part of a digest that belongs to a place in a text.
int chanceAt(const QString &digest, qsizetype place) { return int(digestNumber(digest, place * 5 % 57, 7)); }

// Replaces each character by one of its kind, chosen by the digest at its place: a digit by a
// digit, a capital by a capital, any other letter by a small one. The rest stays, so "Ab-12" keeps
// its hyphen and its length.
QString shapedText(const QString &original, const QString &digest)
{
    // Eight or more hexadecimal digits may be a hash or an identifier, so their letters stay
    // between a and f.
    static const QRegularExpression hexadecimal("^[0-9a-f]{8,}$", QRegularExpression::CaseInsensitiveOption);
    const int letters = hexadecimal.match(original).hasMatch() ? 6 : 26;
    QString text;
    bool hasDigit = false;
    for (qsizetype place = 0; const char32_t character : original.toStdU32String()) {
        // Places start at 0 to 56 in the digest and take seven digits, so none runs past its 64.
        // They repeat after 57 characters.
        const int chance = chanceAt(digest, place++);
        if (QChar::isDigit(character)) {
            // A number that begins with 0 is often none.
            const bool mayBeZero = std::exchange(hasDigit, true) || character == U'0';
            // The first digit becomes 1 to 9 unless it was 0 itself, so "42" cannot turn into "07"
            // while "007" may keep a leading 0. Later digits take 0 to 9.
            text += QChar(u'0' + (mayBeZero ? chance % 10 : chance % 9 + 1));
        } else if (QChar::isLetterOrNumber(character)) {
            // Letters of other scripts become Latin ones as well.
            text += QChar((QChar::isUpper(character) ? u'A' : u'a') + chance % letters);
        } else {
            text += QString::fromUcs4(&character, 1);
        }
    }
    return text;
}

/// Where letters or digits begin with this word.
qsizetype placeOf(const QString &word, const QString &text, qsizetype from)
{
    // Ends at 0, where nothing stands before the word, and at -1, where it is not found. In
    // "bobcat" the word "cat" is passed over since a letter precedes it; in "7cat" it is found.
    // What follows the word is not looked at.
    while ((from = text.indexOf(word, from, Qt::CaseInsensitive)) > 0) {
        const QChar before = text[from - 1];
        if (word.front().isLetter() ? !before.isLetter() : !before.isDigit())
            break;
        ++from;
    }
    return from;
}

/// Each word stays once, in their order. Of several that may stand in one place, the original's would tell something.
QString shapedAround(const QList<QStringList> &words, const QString &original, const QString &digest)
{
    // With the word "INV", "INV-2041" keeps "INV", and "-2041" becomes a hyphen and four other
    // digits. `end` moves behind each word found, so the next is sought only after it, and a word
    // that does not occur is skipped.
    QString text;
    qsizetype end = 0;
    for (const QStringList &alternatives : words) {
        qsizetype start = -1, size = 0;
        for (const QString &word : alternatives) {
            const qsizetype place = placeOf(word, original, end);
            // The earliest alternative wins, and of those at one place the longest: of "sha" and
            // "sha256", the latter, or "256" would be reshaped as if it were data.
            if (place >= 0 && (start < 0 || place < start || (place == start && word.size() > size)))
                start = place, size = word.size();
        }
        if (start < 0)
            continue;
        text += shapedText(original.sliced(end, start - end), digest);
        // A word without alternatives keeps the original's own spelling, since the search ignores
        // case.
        text += alternatives.size() == 1 ? original.sliced(start, size)
                                         : alternatives[chanceAt(digest, start) % alternatives.size()];
        end = start + size;
    }
    return text + shapedText(original.sliced(end), digest);
}

/// "{SSHA}", "$2b$12$", "$6$rounds=5000$", "pbkdf2_sha256$260000$": the scheme of a hash and its cost, which checks ask
/// for. Any other text in such places may be secret, as the salt that follows is.
qsizetype hashPrefixLength(const QString &text)
{
    // Both halves are optional, so the expression matches any text and a length of 0 means that no
    // scheme was found. Of a text that begins with "$2b$12$", those seven characters stay.
    static const QRegularExpression prefix(
        R"(^(\{(?i:s?(md5|sha-?\d{0,3})|(md5-|sha\d{3}-|blf-|b|s)?crypt|pbkdf2|argon2(id?|d)?)\})?)"
        R"((\$([156PHS]|apr1)\$(rounds=\d+\$)?|\$2[abxy]?\$\d\d\$|\$y\$j\w\w\$|\$?pbkdf2[_-]sha\d{1,3}\$\d+\$|)"
        R"(\$(argon2(id?|d)|scrypt)\$(v=\d+\$)?([a-z]{1,2}=\d+,?)+\$)?)");
    return prefix.match(text).capturedLength();
}

/// "+49", where a check insists on it.
qsizetype countryCodeLength(const QString &phone, const QList<QStringList> &words)
{
    static const QRegularExpression code(
        R"(^(?:\+|00)?(1|7|2[07]|3[0-469]|4[013-9]|5[1-8]|6[0-6]|8[1246]|9[0-58]|[2-9]\d\d))");
    const QRegularExpressionMatch match = code.match(phone);
    // The word has to begin where the code does: in "+4930123456" the code 49 starts at 1, and so
    // does the word "49", which makes the length 3 with the plus sign.
    const auto isWanted = [&](const QString &word) { return phone.indexOf(word) == match.capturedStart(1); };
    const bool isAnyWanted = std::ranges::any_of(
        words, [&](const QStringList &alternatives) { return std::ranges::any_of(alternatives, isWanted); });
    // The match has to be tested too: without one, capturedStart is -1, which equals the indexOf
    // of a word that is absent.
    return match.hasMatch() && isAnyWanted ? match.capturedEnd() : 0;
}

/// No country code and no area code begins with 999 or 000. A short number could be one that is dialled locally, and
/// after some country codes 999 reaches somebody.
QString shapedPhone(const QString &original, const QString &digest, qsizetype countryCode)
{
    const qsizetype digits = std::ranges::count_if(original, [](QChar each) { return each.isDigit(); });
    QString phone = shapedText(original.sliced(countryCode), digest);
    // Overwrites the first three digits after the kept country code and leaves the other
    // characters. "2125550100" has ten digits and begins with 2, so it gets 999; "02012345678"
    // begins with 0 and gets 000, as do short numbers and those behind a country code.
    for (int count = 0; QChar & character : phone) {
        if (!character.isDigit())
            continue;
        const bool isFull = countryCode == 0 && (original.startsWith('+') || digits >= 10);
        // There is a digit to find, because `phone` has one only where the original has.
        const QChar first = original[original.indexOf(QRegularExpression("\\d"))];
        character = isFull && first != u'0' ? u'9' : u'0';
        if (++count == 3)
            break;
    }
    return original.first(countryCode) + phone;
}

/// Numbers that regulators keep free for films and books, for checks that insist on a valid one. Any digit may stand for an
/// "x".
std::optional<QString> reservedPhone(const QString &original, const QString &digest)
{
    struct Reserved {
        QString abroad;
        /// Nothing where it would reach somebody in another of these countries.
        QString atHome;
    };
    static const QList<Reserved> reserved {
        { "1xxx55501xx", "xxx55501xx" },     { "447700900xxx", "07700900xxx" }, { "441632960xxx", {} },
        { "3363998xxxx", "063998xxxx" },     { "3319900xxxx", "019900xxxx" },   { "4917139200xx", "017139200xx" },
        { "49176040690xx", "0176040690xx" }, { "493023125xxx", "03023125xxx" },
    };
    static const QRegularExpression writing(R"(^(\+|00|)[\d\s()./-]*\d[\d\s()./-]*$)"), noDigit("\\D");
    const QRegularExpressionMatch match = writing.match(original);
    if (!match.hasMatch())
        return std::nullopt;
    const qsizetype start = match.capturedEnd(1);
    const QString digits = original.sliced(start).remove(noDigit);
    QStringList alike;
    for (const Reserved &each : reserved) {
        // `start` is past a "+" or "00" for a number written for use from abroad, and 0 for one
        // without such a prefix.
        const QString &number = start > 0 ? each.abroad : each.atHome;
        // Also drops an entry without a number for use at home, since `digits` holds at least one;
        // so there is a first character to read below.
        if (number.size() != digits.size())
            continue;
        // "xxx" stands for any area code, but not for a number with a leading 0. For "2125550147"
        // only "xxx55501xx" is left of those with ten digits, as the others begin with 0.
        const bool isAnyArea = number.front() == u'x' && digits.front() != u'0';
        if (isAnyArea || number.front() == digits.front())
            alike << number;
    }
    if (alike.isEmpty())
        return std::nullopt;
    const QString &number = alike[chanceAt(digest, 0) % alike.size()];
    QString phone = original;
    // Writes over the digits alone, so spaces, brackets and hyphens stay where they were. Both
    // numbers have equally many digits, so `next` stays within the reserved one.
    for (qsizetype place = start, next = 0; place < phone.size(); ++place) {
        if (!phone[place].isDigit())
            continue;
        const QChar digit = number[next++];
        phone[place] = digit == u'x' ? QChar(u'0' + chanceAt(digest, next) % 10) : digit;
    }
    return phone;
}

/// Strictly between the bounds if there is room, since they may be excluded.
QString numberWithin(const SubstituteShape::Bounds &bounds, const QString &original, const QString &digest)
{
    // The original's decimals set the step. With bounds 0 and 5, "3.5" gives steps of 0.1, 50 in
    // all, and `taken` runs from 1 to 49: 0.1 to 4.9. With bounds 0 and 1 and no decimals there is
    // no room between, so either bound may come out.
    const int decimals = int(original.section('.', 1).size());
    const double step = std::pow(10, -decimals);
    // The cap keeps the quotient of very wide bounds within a qint64.
    const qint64 steps = qint64(std::min((bounds.highest - bounds.lowest) / step, 1e15));
    const qint64 chance = digestNumber(digest, 0, 15);
    const qint64 taken = steps > 1 ? 1 + chance % (steps - 1) : chance % (steps + 1);
    return QString::number(bounds.lowest + double(taken) * step, 'f', decimals);
}

bool isEmail(const QString &text)
{
    static const QRegularExpression address(R"(^[^@\s]+@[^@\s]+$)");
    return address.match(text).hasMatch();
}

std::optional<QString> shapedLine(const QString &original, const SubstituteShape &shape, const QString &digest,
                                  int attempt)
{
    const Rule::Kind rule = shape.rule;
    // Another shape would lose the distance between dates, so the usual substitute stays.
    if (rule == Rule::shiftDate)
        return std::nullopt;
    if (rule == Rule::fakeIPAddress)
        return Substitutes::fakeIPAddress(digest, original, Substitutes::noLimit);
    // Tested before the rule, so an address gets this form under other rules too, such as
    // redaction. The domain ends in ".test", which is reserved, so no mail sent there arrives.
    if (isEmail(original)) {
        const QString more = attempt > 20 ? digest.last(8) : QString(); // few people have a name of one letter
        return shapedText(original.section('@', 0, 0), digest) + more + "@example.test";
    }
    if (rule == Rule::fakeEmail)
        return std::nullopt;
    if (rule == Rule::fakePhone || original.startsWith('+')) {
        // The first attempts use numbers with 999 or 000. If none of them would do, the check may
        // want a valid number, so later attempts try the reserved ones first.
        const auto reserved = attempt > 20 ? reservedPhone(original, digest) : std::nullopt;
        return reserved ? *reserved : shapedPhone(original, digest, countryCodeLength(original, shape.words));
    }
    // Before the words, because the scheme and cost of a hash must stay in one piece for a check
    // to accept it.
    if (const qsizetype prefix = hashPrefixLength(original))
        return original.first(prefix) + shapedText(original.sliced(prefix), digest);
    return shapedAround(shape.words, original, digest);
}

/// What hangs on an object's keys is not known, so only those stay that the schema itself spells out.
Json shapedJson(const Json &original, const QSet<QString> &knownKeys, const QString &digest)
{
    // A list keeps its length. Its elements share the digest, so equal ones stay equal.
    if (original.is_array()) {
        Json list = Json::array();
        for (const Json &element : original)
            list.push_back(shapedJson(element, knownKeys, digest));
        return list;
    }
    if (original.is_string())
        return shapedText(QString::fromStdString(original.get<std::string>()), digest).toStdString();
    if (original.is_number())
        return digestNumber(digest, 0, 6);
    // The same for all, because with two possible values a fixed substitute for each would give
    // them away.
    if (original.is_boolean())
        return false;
    if (!original.is_object())
        return original;
    // The digest comes in first, so that objects which differ only in the keys left out still get
    // different substitutes.
    Json object = parseJson(R"({"redacted":")" + digest.first(16).toUtf8() + R"("})");
    for (const auto &[key, value] : original.items()) {
        if (knownKeys.contains(QString::fromStdString(key)))
            object[key] = shapedJson(value, knownKeys, digest);
    }
    return object;
}

QString anyDay(const QString &digest)
{
    // 36,500 days from the start of 1900 end in December 1999, so no day lies in the future.
    return QDate(1900, 1, 1).addDays(digestNumber(digest, 0, 8) % 36'500).toString(Qt::ISODate);
}

/// One day or number long, so that few overlap.
QString rangeLike(const QString &original, const QString &digest)
{
    // Tells ranges of dates and timestamps from those of numbers by the text alone:
    // "[2024-01-15,2024-02-01)" contains "4-01-1".
    static const QRegularExpression days("infinity|\\d-\\d\\d-\\d");
    if (original.contains(days)) {
        const QString day = anyDay(digest);
        return '[' + day + ',' + QDate::fromString(day, Qt::ISODate).addDays(1).toString(Qt::ISODate) + ')';
    }
    // Seven digits stay below 268435456, so both ends fit an int4range.
    const qint64 number = digestNumber(digest, 0, 7);
    return QString("[%1,%2)").arg(number).arg(number + 1);
}

// Picks the form by bounds first, then array, then family. Nothing is returned where no shape is
// known, and that ends the search in ShapedSubstitutes for this value.
std::optional<DatabaseValue> shaped(const DatabaseValue &value, const SubstituteShape &shape, const QString &digest,
                                    int attempt)
{
    const Type &type = shape.type;
    const QString original = value.description();
    // First, since a number shaped digit by digit could leave the range that the schema demands.
    if (shape.bounds)
        return DatabaseValue::text(numberWithin(*shape.bounds, original, digest));
    if (type.isArray) {
        if (type.family != Type::text)
            return std::nullopt;
        // An element is either quoted, with backslashes hiding the character after them, or a run
        // without quotes, commas and braces.
        static const QRegularExpression element(R"("(?:[^"\\]|\\.)*"|[^{},"]+)");
        QString list;
        qsizetype end = 0;
        for (const QRegularExpressionMatch &match : element.globalMatch(original)) {
            if (shape.texts.contains(match.captured().remove('"')))
                return DatabaseValue::array("{}"); // any other choice of them would tell something
            list += original.sliced(end, match.capturedStart() - end);
            // Captured without quotes, NULL is a missing element and stays. The text "NULL" comes
            // with its quotes and is reshaped. Commas and braces between elements are copied, so
            // the number of elements stays.
            list += match.captured() == "NULL" ? match.captured() : shapedText(match.captured(), digest);
            end = match.capturedEnd();
        }
        return DatabaseValue::array(list + original.sliced(end));
    }
    switch (type.family) {
    case Type::text:
        if (const auto line = shapedLine(original, shape, digest, attempt))
            return DatabaseValue::text(*line);
        break;
    case Type::integer: {
        const QString number
            = shape.rule == Rule::fakePhone ? shapedPhone(original, digest, 0) : shapedText(original, digest);
        bool fits = false;
        const qint64 integer = number.toLongLong(&fits);
        // A shaped number may exceed the type: for a smallint, 31000 may become 64210, which is
        // above 32767. The remainder then gives one that fits.
        return DatabaseValue::integer(fits && std::abs(integer) <= type.integerMaximum
                                          ? integer
                                          : digestNumber(digest, 0, 15) % type.integerMaximum);
    }
    case Type::numeric:
        // Text such as "NaN" is no digits to reshape, so it gets the usual substitute.
        if (original.contains(QRegularExpression("^-?[\\d.]+$")))
            return DatabaseValue::text(shapedText(original, digest));
        break;
    case Type::network: return DatabaseValue::text(Substitutes::fakeIPAddress(digest, original, Substitutes::noLimit));
    case Type::bytea:
        if (value.kind() == DatabaseValue::Kind::data) {
            const QByteArray bytes = QByteArray::fromHex(digest.toLatin1());
            const qsizetype size = value.asData().size();
            // Keeps the length by repeating the digest's 32 bytes: for 40 bytes, 40 / 32 + 1 = 2
            // copies are cut to 40.
            return DatabaseValue::data(bytes.repeated(size / bytes.size() + 1).first(size));
        }
        break;
    case Type::json:
        return DatabaseValue::json(
            QString::fromUtf8(jsonBytes(shapedJson(parseJson(original.toUtf8()), shape.texts, digest))));
    case Type::date: return DatabaseValue::text(anyDay(digest));
    case Type::timestamp:
        // The day uses the first eight digits, so the time starts behind them and does not follow
        // from the day.
        return DatabaseValue::text(anyDay(digest) + ' ' + Substitutes::redactedTime(digest.sliced(8))
                                   + (type.hasTimeZone ? "+00" : ""));
    case Type::other:
        // In SnapshotColumnType "empty" is the neutral value of ranges alone; a multirange has
        // "{}" and is not shaped.
        if (type.neutralValue == "empty")
            return DatabaseValue::text(rangeLike(original, digest));
        break;
    default: break;
    }
    return std::nullopt;
}

QString identityOf(const DatabaseValue &value)
{
    // Lower case makes substitutes that differ in case alone count as one, so a unique index that
    // ignores case does not refuse them.
    const bool isBytes = value.kind() == DatabaseValue::Kind::data;
    return isBytes ? QString::fromLatin1(value.asData().toHex()) : value.description().toLower();
}

}

SubstituteShape::SubstituteShape(Rule::Kind rule, const Type &type, qint64 characterLimit,
                                 const QList<QStringList> &lists)
    : rule(rule),
      type(type),
      characterLimit(characterLimit)
{
    // Of a pattern, these are no text: "\\d", "[A-Z]", "{2,4}".
    static const QRegularExpression syntax(R"(\\\w|\[[^\]]*\]|\{[\d,]*\})");
    // Words joined by "|" stay together as alternatives. An underscore divides words, so
    // "order_id" gives "order" and "id".
    static const QRegularExpression word("([^\\W_]+\\|)*[^\\W_]+", QRegularExpression::UseUnicodePropertiesOption);
    QStringList all, spelled;
    for (const QStringList &list : lists) {
        for (QString text : list) {
            // Kept whole before `replace` alters the copy below: these texts decide which keys of
            // a JSON object stay and which array elements are known.
            texts.insert(text);
            spelled.append(text);
            if (type.is(Type::text) && text.contains(QRegularExpression(R"([][\\^$.*+?(])")))
                addPattern(text);
            // "^(free|pro)-[0-9]{4}$" loses "[0-9]" and "{4}" to blanks and leaves "free|pro",
            // which becomes one entry with two alternatives.
            for (const QRegularExpressionMatch &match : word.globalMatch(text.replace(syntax, " ")))
                all.append(match.captured());
        }
        if (const auto found = boundsIn(list, type))
            bounds = found;
    }
    // Columns with the same family, rule and texts get the same key and thus share substitutes,
    // which keeps joined columns equal.
    key = QString("%1 %2 %3 ").arg(type.family).arg(type.isArray).arg(rule) + spelled.join(' ') + ' ';
    for (const QString &alternatives : all)
        words.append(alternatives.split('|'));
}

/// A check may ignore the case.
void SubstituteShape::addPattern(const QString &text)
{
    for (const auto option : { QRegularExpression::NoPatternOption, QRegularExpression::CaseInsensitiveOption }) {
        const QRegularExpression pattern(text, option | QRegularExpression::UseUnicodePropertiesOption);
        // Text that is no valid expression is left out, so it cannot make each candidate fail.
        if (pattern.isValid())
            patterns.append(pattern);
    }
}

bool SubstituteShape::passes(const QString &substitute, const QString &original) const
{
    // Asks for the same outcome as the original's and not for a match, because a check may also
    // demand that a pattern does not match.
    return std::ranges::all_of(patterns, [&](const QRegularExpression &pattern) {
        return pattern.match(substitute).hasMatch() == pattern.match(original).hasMatch();
    });
}

std::optional<SubstituteShape::Bounds> SubstituteShape::boundsIn(const QStringList &list, const Type &type)
{
    const bool isNumber = type.is(Type::integer) || type.is(Type::numeric) || type.is(Type::floatingPoint);
    if (!isNumber || list.size() != 2)
        return std::nullopt;
    // The two may come in either order: "100" and "0" give 0 and 100.
    const auto [lowest, highest] = std::minmax({ list[0].toDouble(), list[1].toDouble() });
    return Bounds { lowest, highest };
}

std::optional<DatabaseValue> ShapedSubstitutes::operator()(const DatabaseValue &value, const SubstituteShape &shape)
{
    const QString original = identityOf(value);
    // Half of a surrogate pair cannot be classed by itself, so it counts as something to hide.
    if (std::ranges::none_of(original, [](QChar each) { return each.isLetterOrNumber() || each.isSurrogate(); }))
        return value; // "--" and "[]" tell nothing
    // Text keeps its case here, so "Ann" and "ann" are looked up apart and each seeks its own
    // substitute.
    const QString key = shape.key + (shape.type.family == Type::text ? value.description() : original);
    if (const auto known = m_substitutes.constFind(key); known != m_substitutes.cend())
        return *known;
    std::optional<DatabaseValue> substitute;
    bool mustPass = !m_impossible.contains(shape.key);
    const QString length = shape.key + QString::number(original.size());
    // The length is part of this mark, since how many substitutes there are depends on it: a text
    // of two digits has at most a hundred, a longer one far more.
    const int worthwhile = m_scarce.contains(length) ? attemptsWhereFewAreLeft : mostAttempts;
    for (int attempt = 0; attempt < mostAttempts; ++attempt) {
        // Here `substitute` holds a candidate that fits but is taken. After enough attempts it is
        // accepted although another value has it too.
        if (substitute && attempt >= worthwhile)
            break;
        // After 1000 attempts without a candidate that passes, the patterns are given up, for this
        // value and for later ones of the same shape.
        if (mustPass && !substitute && attempt == mostAttempts / 2) {
            m_impossible.insert(shape.key);
            mustPass = false;
        }
        // The number of the attempt is part of the label, so each has a digest of its own and the
        // row of candidates is the same whenever the key is.
        const auto candidate = shaped(value, shape, m_digest(value, "shape" + QByteArray::number(attempt)), attempt);
        const QString text = candidate ? identityOf(*candidate) : QString();
        // No form or too long a text ends the search with nothing, even if an earlier candidate
        // was kept.
        if (!candidate || (shape.type.is(Type::text) && text.size() > shape.characterLimit)) {
            substitute.reset();
            break;
        }
        // The original itself is never a substitute, not even in another case.
        if (text == original || (mustPass && !shape.passes(candidate->description(), value.description())))
            continue;
        substitute = candidate;
        // Taken texts are noted without their shape, so columns of different shapes avoid each
        // other's substitutes as well.
        if (!m_taken.contains(text)) {
            m_taken.insert(text);
            break;
        }
        if (attempt == mostAttempts - 1)
            m_scarce.insert(length);
    }
    // An empty answer is stored too, so the search for that value is not repeated.
    m_substitutes.insert(key, substitute);
    return substitute;
}

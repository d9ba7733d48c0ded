#include "model/editing/StoredValue.h"

#include "model/editing/WrittenMoment.h"
#include "platform/text/NumberText.h"

#include <QRegularExpression>

namespace {

/// The numbers and words of a value that has several, such as an array, a document or a range. Servers write what stands
/// between them in their own way, and put some of them into another order.
QStringList piecesOf(const QString &text)
{
    static const QRegularExpression between(R"(SRID=\d+;|[\s"'{}\[\](),:;=>\\]+)"),
        number(R"(^(-?)\+?0*(\d+)(?:\.(\d*?)0*)?$)");
    QStringList pieces = text.split(between, Qt::SkipEmptyParts);
    pieces.replaceInStrings(number, R"(\1\2.\3)");
    pieces.sort();
    return pieces;
}

QString digitsOfUUID(const QString &text)
{
    static const QRegularExpression others("[^0-9a-f]");
    return text.toLower().remove(others);
}

template <typename Measure> bool areSame(const Measure &measure, const QString &now, const QString &before)
{
    const auto size = measure(now);
    return size && size == measure(before);
}

}

bool isStoredAs(const DatabaseValue &stored, const DatabaseValue &typed, const ColumnDefinition &column,
                const ColumnFormat &format)
{
    if (stored == typed)
        return true;
    if (stored.isNull() || typed.isNull())
        return false;
    const QString now = stored.description(), before = typed.description();
    if (stored.isNumber() || stored.kind() == DatabaseValue::Kind::boolean) {
        const auto asNumber = [](const DatabaseValue &value, const QString &text) {
            return value.kind() == DatabaseValue::Kind::boolean ? QString::number(value.asBoolean()) : text.trimmed();
        };
        return !isNumberInSQL(asNumber(typed, before)) || isSameNumber(asNumber(stored, now), asNumber(typed, before));
    }
    if (stored.kind() == DatabaseValue::Kind::data)
        return typed.isNumber() || (typed.kind() == DatabaseValue::Kind::text && stored.asData() == before.toUtf8());
    if (stored.kind() == DatabaseValue::Kind::uuid)
        return digitsOfUUID(now) == digitsOfUUID(before);

    static const QRegularExpression text("char|text|clob|enum", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression time("^(date|time|year)(?!range)", QRegularExpression::CaseInsensitiveOption);
    const bool isArray = column.underlyingDataType == "ARRAY";
    // PostgreSQL fills a CHAR up.
    if (column.dataType.contains(text) && !isArray)
        return now == before || (now.startsWith(before) && now.sliced(before.size()).trimmed().isEmpty());

    const auto magnitude = [&format](QString value) {
        return format.magnitude ? format.magnitude(value.replace('T', ' ').replace('Z', "+00").toStdString())
                                : std::nullopt;
    };
    if (column.dataType.contains(time) && !isArray) {
        // What a word such as "today" stands for is the server's to say.
        static const QRegularExpression digit(R"(\d)");
        if (!before.contains(digit))
            return true;
        const WrittenMoment storedMoment(now), typedMoment(before);
        if (typedMoment.zone.isEmpty())
            return storedMoment.hasSameTime(typedMoment);
        // A column without a zone drops the one that was typed, and with it hours.
        const auto storedTime = magnitude(now), typedTime = magnitude(before);
        return !storedMoment.zone.isEmpty() && (!storedTime || !typedTime || *storedTime == *typedTime);
    }
    return areSame(magnitude, now, before) || areSame(parseWrittenNumber, now, before)
        || piecesOf(now) == piecesOf(before);
}

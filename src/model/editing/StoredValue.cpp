#include "model/editing/StoredValue.h"

#include "platform/text/NumberText.h"

#include <QRegularExpression>

namespace {

/// "2024-05-01 00:00:00+02" → 2024, 5, 1. The server adds the zone, and the time to a date.
QList<int> partsOfTime(QString text)
{
    static const QRegularExpression zone(R"((?<=\d)(Z|[+-]\d\d(:?\d\d)*)$)"), number(R"(\d+)"),
        fraction(R"(\.(\d*?)0*$)");
    if (text.contains(':'))
        text.remove(zone).replace(fraction, " \\1");
    QList<int> parts;
    for (const auto &match : number.globalMatch(text))
        parts.append(match.captured().toInt());
    while (!parts.isEmpty() && parts.last() == 0)
        parts.removeLast();
    return parts;
}

}

bool isStoredAs(const DatabaseValue &stored, const DatabaseValue &typed, const ColumnDefinition &column)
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
    static const QRegularExpression text("char|text|clob|enum", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression time("^(date|time|year)", QRegularExpression::CaseInsensitiveOption);
    // PostgreSQL fills a CHAR up.
    if (column.dataType.contains(text) && column.underlyingDataType != "ARRAY")
        return now == before || (now.startsWith(before) && now.sliced(before.size()).trimmed().isEmpty());
    // With a zone of its own, or in words such as "now", the typed one cannot be compared.
    static const QRegularExpression plainTime(R"(^[\d\s:./-]+$)");
    return !column.dataType.contains(time) || !before.contains(plainTime) || partsOfTime(now) == partsOfTime(before);
}

bool isDefault(const DatabaseValue &value, const ColumnDefinition &column)
{
    if (!column.defaultValue)
        return false;
    // 'it''s'::text
    static const QRegularExpression quoted(R"(^'((?:[^']|'')*)'(::.*)?$)"), cast(R"(::[^']*$)");
    const auto match = quoted.match(*column.defaultValue);
    const QString text
        = match.hasMatch() ? match.captured(1).replace("''", "'") : QString(*column.defaultValue).remove(cast);
    const QString shown = value.description();
    if (value.kind() == DatabaseValue::Kind::boolean && isNumberInSQL(text))
        return value.asBoolean() == (text.toDouble() != 0);
    return shown.compare(text, Qt::CaseInsensitive) == 0
        || (value.isNumber() && isNumberInSQL(text) && isSameNumber(shown, text));
}

#include "snapshot/copy/privacy/substitutes/ShiftedDate.h"

#include <QDate>
#include <QTime>

// By hand, since QDateTime is too slow for every cell of a column, and rounds 23:59:59.999999 into the next day.

namespace {

constexpr int secondsPerDay = 86'400;

bool isDigit(QChar character) { return character >= u'0' && character <= u'9'; }

/// In `shape`, "0" stands for any digit.
bool hasShape(QStringView text, QStringView shape)
{
    return std::ranges::equal(
        text, shape, [](QChar actual, QChar wanted) { return wanted == u'0' ? isDigit(actual) : actual == wanted; });
}

/// Of "10:00:00".
std::optional<int> secondOfDay(QStringView text)
{
    if (!hasShape(text, u"00:00:00"))
        return std::nullopt;
    const QTime time(text.first(2).toInt(), text.sliced(3, 2).toInt(), text.last(2).toInt());
    return time.isValid() ? std::optional(time.msecsSinceStartOfDay() / 1000) : std::nullopt;
}

QStringView withoutFraction(QStringView text)
{
    if (!text.startsWith(u'.'))
        return text;
    return { std::find_if_not(text.begin() + 1, text.end(), isDigit), text.end() };
}

/// Of "Z", "+02" or "-03:30".
std::optional<int> secondsAheadOfUTC(QStringView zone)
{
    if (zone == u"Z")
        return 0;
    if (!zone.startsWith(u'+') && !zone.startsWith(u'-'))
        return std::nullopt;
    const QStringView offset = zone.sliced(1);
    if (!hasShape(offset, u"00") && !hasShape(offset, u"00:00"))
        return std::nullopt;
    const int seconds = offset.first(2).toInt() * 3600 + offset.mid(3).toInt() * 60;
    return zone.startsWith(u'-') ? -seconds : seconds;
}

std::optional<QString> dateText(QDate date)
{
    if (date.year() < 1 || date.year() > 9999)
        return std::nullopt;
    return date.toString(Qt::ISODate);
}

}

std::optional<QString> shiftedDateText(QStringView text, int days, bool isTimestampWithoutZone)
{
    if (!hasShape(text.left(10), u"0000-00-00"))
        return std::nullopt;
    const QDate date(text.first(4).toInt(), text.sliced(5, 2).toInt(), text.sliced(8, 2).toInt());
    if (!date.isValid())
        return std::nullopt;
    if (text.size() == 10)
        return dateText(date.addDays(days));

    const QStringView zone = withoutFraction(text.mid(19));
    const auto offset = zone.isEmpty() && isTimestampWithoutZone ? 0 : secondsAheadOfUTC(zone);
    const auto localSecond = secondOfDay(text.mid(11, 8));
    if ((text[10] != u' ' && text[10] != u'T') || !offset || !localSecond)
        return std::nullopt;

    const qint64 seconds = (date.toJulianDay() + days) * secondsPerDay + *localSecond - *offset;
    const auto day = dateText(QDate::fromJulianDay(seconds / secondsPerDay));
    if (!day)
        return std::nullopt;
    const QString time = QTime::fromMSecsSinceStartOfDay(int(seconds % secondsPerDay) * 1000).toString(Qt::ISODate);
    return isTimestampWithoutZone ? *day + ' ' + time : *day + 'T' + time + 'Z';
}

#include "platform/Timestamp.h"

#include <QRegularExpression>

using namespace std::chrono;

Timestamp currentTimestamp() { return floor<microseconds>(system_clock::now()); }

QDateTime toDateTime(Timestamp time)
{
    return QDateTime::fromMSecsSinceEpoch(floor<milliseconds>(time.time_since_epoch()).count());
}

// QDate has no year 0, which ISO 8601 has; std::chrono has it but ends with the year 32767.
static constexpr qint64 julianDayOfEpoch = 2440588;

CivilTime toCivilTime(Timestamp time)
{
    constexpr qint64 perDay = microseconds(days(1)).count();
    const qint64 count = time.time_since_epoch().count();
    const qint64 remainder = count % perDay;
    const hh_mm_ss clock(microseconds(remainder < 0 ? remainder + perDay : remainder));
    CivilTime fields { .hour = int(clock.hours().count()),
                       .minute = int(clock.minutes().count()),
                       .second = int(clock.seconds().count()),
                       .microsecond = int(clock.subseconds().count()) };
    QDate::fromJulianDay(julianDayOfEpoch + count / perDay - (remainder < 0))
        .getDate(&fields.year, &fields.month, &fields.day);
    fields.year += fields.year < 0;
    return fields;
}

std::optional<Timestamp> fromCivilTime(const CivilTime &fields)
{
    constexpr int furthestYear = 290'000; // that 64 bits of microseconds reach
    if (qAbs(fields.year) > furthestYear)
        return std::nullopt;
    const QDate date(fields.year - (fields.year <= 0), fields.month, fields.day);
    if (!date.isValid() || !QTime::isValid(fields.hour, fields.minute, fields.second))
        return std::nullopt;
    return Timestamp(days(date.toJulianDay() - julianDayOfEpoch)) + hours(fields.hour) + minutes(fields.minute)
        + seconds(fields.second) + microseconds(fields.microsecond);
}

QString iso8601Text(Timestamp time)
{
    const CivilTime fields = toCivilTime(time);
    char text[48];
    int length = snprintf(text, sizeof text, "%.4d-%02d-%02dT%02d:%02d:%02d.%06d", fields.year, fields.month,
                          fields.day, fields.hour, fields.minute, fields.second, fields.microsecond);
    while (text[length - 1] == '0')
        --length;
    if (text[length - 1] == '.')
        --length;
    text[length++] = 'Z';
    return QString::fromLatin1(text, length);
}

std::optional<Timestamp> parseISO8601(const QString &text)
{
    static const QRegularExpression form(
        R"(\A(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)(?:\.(\d{1,6}))?(?:Z|([+-])([01]\d|2[0-3]):?([0-5]\d))\z)");
    const auto match = form.match(text);
    if (!match.hasMatch())
        return std::nullopt;
    const auto number = [&match](int group) { return match.capturedView(group).toInt(); };
    const auto time = fromCivilTime({ number(1), number(2), number(3), number(4), number(5), number(6),
                                      match.captured(7).leftJustified(6, '0').toInt() });
    if (!time)
        return std::nullopt;
    const minutes offset = hours(number(9)) + minutes(number(10));
    return match.capturedView(8) == u"-" ? *time + offset : *time - offset;
}

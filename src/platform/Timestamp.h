#pragma once

#include <QDateTime>
#include <chrono>
#include <optional>

/// A point in time in microseconds, which is what servers keep; QDateTime would drop all below a millisecond.
using Timestamp = std::chrono::sys_time<std::chrono::microseconds>;

Timestamp currentTimestamp();

/// In the local time zone, for display.
QDateTime toDateTime(Timestamp time);

/// The calendar's fields in UTC.
struct CivilTime {
    int year = 1970;
    int month = 1;
    int day = 1;
    int hour = 0;
    int minute = 0;
    int second = 0;
    int microsecond = 0;
};
CivilTime toCivilTime(Timestamp time);
/// Nothing for a day or a time of day that does not exist.
std::optional<Timestamp> fromCivilTime(const CivilTime &fields);

/// "2024-05-01T12:30:00Z", with a fraction only where there is one: "…:30.25Z".
QString iso8601Text(Timestamp time);

/// Reads date, "T", time to the second, an optional fraction of up to six digits, and "Z" or an offset like "+02:00".
std::optional<Timestamp> parseISO8601(const QString &text);

#include "engines/sql/Magnitudes.h"

#include "platform/text/NumberText.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace {

constexpr double microsecondsPerSecond = 1e6;
constexpr double microsecondsPerDay = 24 * 3600 * microsecondsPerSecond;

/// Takes what stands before the separator off the front, and the separator too.
std::string_view takeUpTo(char separator, std::string_view &text)
{
    const std::string_view field = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(field.size() + 1, text.size()));
    return field;
}

/// Signed hours, with optional minutes and seconds.
std::optional<double> clockTime(std::string_view text)
{
    const double sign = text.starts_with('-') ? -1 : 1;
    double microseconds = 0;
    for (double unit = 3600 * microsecondsPerSecond; !text.empty(); unit /= 60) {
        const auto count = parseDouble(takeUpTo(':', text));
        if (!count)
            return std::nullopt;
        microseconds += std::round(std::abs(*count) * unit);
    }
    return sign * microseconds;
}

std::optional<double> microsecondsIn(std::string_view unit)
{
    for (const auto &[name, seconds] : { std::pair { "year", 360 * 86400 },
                                         { "mon", 30 * 86400 },
                                         { "week", 7 * 86400 },
                                         { "day", 86400 },
                                         { "hour", 3600 },
                                         { "min", 60 },
                                         { "sec", 1 } }) {
        if (unit.starts_with(name))
            return seconds * microsecondsPerSecond;
    }
    return std::nullopt;
}

std::optional<double> daysSince1970(std::string_view date, bool isBC)
{
    const auto year = parseInteger(takeUpTo('-', date));
    const auto month = parseInteger(takeUpTo('-', date));
    const auto day = parseInteger(date);
    // The order of a date style that begins with the day or the month is not known here.
    if (!year || !month || !day || date.size() != 2)
        return std::nullopt;
    // The calendar repeats, and the library's years end long before the server's.
    constexpr qint64 yearsPerCycle = 400, daysPerCycle = 146'097;
    const auto [cycles, yearOfCycle] = std::lldiv(isBC ? 1 - *year : *year, yearsPerCycle);
    const std::chrono::sys_days days = std::chrono::year(int(yearOfCycle)) / int(*month) / int(*day);
    return double(cycles * daysPerCycle + days.time_since_epoch().count());
}

}

std::optional<double> Magnitudes::ofMoney(std::string_view text)
{
    double coins = 0;
    for (const char character : text) {
        if (character >= '0' && character <= '9')
            coins = coins * 10 + (character - '0');
    }
    return text.find_first_of("-(") == text.npos ? coins : -coins;
}

std::optional<double> Magnitudes::ofDuration(std::string_view text)
{
    double microseconds = 0;
    while (!text.empty()) {
        const std::string_view word = takeUpTo(' ', text);
        const bool isClock = word.find(':') != word.npos;
        const auto count = isClock ? clockTime(word) : parseDouble(word);
        if (!count || std::isinf(*count))
            return count;
        const auto unit = isClock ? 1 : microsecondsIn(takeUpTo(' ', text));
        if (!unit)
            return std::nullopt;
        microseconds += *count * *unit;
    }
    return microseconds;
}

std::optional<double> Magnitudes::ofMoment(std::string_view text)
{
    if (text.ends_with("infinity"))
        return parseDouble(text);
    const bool isBC = text.ends_with(" BC");
    text.remove_suffix(isBC ? 3 : 0);
    const auto days = daysSince1970(takeUpTo(' ', text), isBC);
    const size_t offsetStart = std::min(text.find_first_of("+-"), text.size());
    const auto time = clockTime(text.substr(0, offsetStart));
    const auto offset = clockTime(text.substr(offsetStart));
    return days && time && offset ? std::optional(*days * microsecondsPerDay + *time - *offset) : std::nullopt;
}

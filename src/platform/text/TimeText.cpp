#include "platform/text/TimeText.h"

#include <unicode/reldatefmt.h>

using namespace std::chrono;

QString durationText(double seconds)
{
    const qint64 milliseconds = qRound64(seconds * 1000);
    return milliseconds < 1000 ? QString::number(milliseconds) + " ms" : QString::number(seconds, 'f', 2) + " s";
}

static std::pair<qint64, URelativeDateTimeUnit> inLargestUnit(seconds distance)
{
    static constexpr std::pair<seconds, URelativeDateTimeUnit> units[] = {
        { days(365), UDAT_REL_UNIT_YEAR }, { days(30), UDAT_REL_UNIT_MONTH }, { weeks(1), UDAT_REL_UNIT_WEEK },
        { days(1), UDAT_REL_UNIT_DAY },    { hours(1), UDAT_REL_UNIT_HOUR },  { minutes(1), UDAT_REL_UNIT_MINUTE },
    };
    for (const auto &[length, unit] : units) {
        if (abs(distance) >= length)
            return { distance / length, unit };
    }
    return { distance.count(), UDAT_REL_UNIT_SECOND };
}

QString relativeTimeText(Timestamp time, RelativeStyle style, Timestamp now)
{
    UErrorCode status = U_ZERO_ERROR;
    const auto makeFormatter = [&status](UDateRelativeDateTimeFormatterStyle width) {
        return icu::RelativeDateTimeFormatter(icu::Locale::getUS(), nullptr, width, UDISPCTX_CAPITALIZATION_NONE,
                                              status);
    };
    static const auto shortForms = makeFormatter(UDAT_STYLE_SHORT);
    static const auto longForms = makeFormatter(UDAT_STYLE_LONG);

    const auto [count, unit] = inLargestUnit(duration_cast<seconds>(time - now));
    icu::UnicodeString text;
    if (style == RelativeStyle::named || count == 0)
        longForms.format(double(count), unit, text, status);
    else
        shortForms.formatNumeric(double(count), unit, text, status);
    return QString::fromUtf16(text.getBuffer(), text.length());
}

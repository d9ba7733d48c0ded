#pragma once

#include <QString>
#include <optional>

/// Adds days, in UTC, to "2024-02-28" or to a moment such as "2024-02-28 10:00:00.5+02", which comes back as
/// "2024-02-29T08:00:00Z". Only a column without time zone has moments that name none, and gets them back without one.
/// Nothing for any other text, and outside the years 1 to 9999.
std::optional<QString> shiftedDateText(QStringView text, int days, bool isTimestampWithoutZone);

#pragma once

#include <QString>
#include <optional>

/// Why a server must not be left to read the text as a date: "01.02.2024" is in January or in February, by its settings.
/// Nothing for one that is clear, or where the column's type has no date.
std::optional<QString> whyUnclearDate(const QString &text, const QString &dataType);

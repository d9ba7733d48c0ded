#pragma once

#include <QString>

/// How a cell without a value is written in every field, and copied.
inline constexpr QLatin1String nullWord("NULL");

/// True for numbers, dates and the like. A field for such a value that is left empty means NULL.
bool hasNoEmptyText(const QString &dataType);

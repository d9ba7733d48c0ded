#pragma once

#include "model/DatabaseType.h"

#include <QString>

/// In the info of a fence: only the text behind the code tells that it has ended.
inline constexpr QLatin1String guessedEnd(" guessed");

/// Local models write statements amid their prose without a fence, and Markdown would eat their asterisks. Gives them
/// one, and leaves it to others whether they are whole. Text that has fences of its own stays as it is.
QString withStatementsFenced(const QString &text, DatabaseType dialect);

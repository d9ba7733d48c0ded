#pragma once

#include <QString>

// Characters as a reader counts them: a flag, or a letter with its accents, is one.

qsizetype characterCount(QStringView text);

/// The whole text when it has no more.
QString firstCharacters(const QString &text, qsizetype count);

/// To name a text with: as much as fits on a button, on one line, with "…" where something is left out.
QString beginningOf(const QString &text);

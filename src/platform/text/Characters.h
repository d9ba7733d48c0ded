#pragma once

#include <QString>

// Characters as a reader counts them: a flag, or a letter with its accents, is one.

qsizetype characterCount(QStringView text);

/// The whole text when it has no more.
QString firstCharacters(const QString &text, qsizetype count);

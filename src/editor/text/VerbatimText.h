#pragma once

#include "model/DatabaseType.h"

#include <QList>

struct TextRange {
    qsizetype start = 0;
    qsizetype end = 0;
    bool isComment = false;
    /// False when its closing quote or "*/" is missing.
    bool isTerminated = true;
};

/// The literals, quoted names and comments of a text as that server reads it: what must stay as it was typed.
QList<TextRange> verbatimRanges(QStringView text, DatabaseType dialect);

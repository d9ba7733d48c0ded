#pragma once

// Differences in plain words.

#include "drift/check/DriftResult.h"

QString monospacedHTML(const QString &text);

/// One sentence, with names and values in the monospaced font.
QString differenceSentenceHTML(const DriftItem &item);

/// What exists on one side only, whole: "unique index(email)". Empty for what differs in a value.
QString definitionText(const DriftItem &item);

/// Of one table's items: "2 differences", "not in your code".
QString differenceSummary(const QList<DriftItem> &items);

QString directionLabel(DriftDirection direction);

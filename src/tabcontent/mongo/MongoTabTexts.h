#pragma once

#include <QString>

// What the footers of the collection tab and the query tab both say.

inline constexpr const char *notMongoConnectionText = "Not a Mongo connection";

/// The selector after the sign keeps it from turning into a coloured picture.
inline QString withWarningSign(const QString &text) { return QStringLiteral(u"\u26A0\uFE0E ") + text; }

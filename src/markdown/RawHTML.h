#pragma once

#include <QStringList>

// Raw HTML in a text is meant for that text. What it opens and does not close would take in all that follows on the page,
// so a browser gets it as text.

/// Marks a "<" that is text. It becomes "&lt;" in the finished page.
inline constexpr QChar plainLessThan(0xFDD0);

/// For a text before it is parsed: marks what would turn all the rest of it into raw HTML.
QString markEndlessHTML(QString markdown);

/// Marks each tag without a partner, and whatever is left unfinished. The pieces are those of one text, in their order.
QStringList markLonelyTags(const QStringList &pieces);

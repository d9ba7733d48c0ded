#include "platform/text/Characters.h"

#include <QTextBoundaryFinder>

qsizetype characterCount(QStringView text)
{
    // Below the combining marks, only a carriage return joins with its neighbour.
    if (std::all_of(text.begin(), text.end(), [](QChar unit) { return unit.unicode() < 0x300 && unit != '\r'; }))
        return text.size();
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    qsizetype count = 0;
    while (finder.toNextBoundary() >= 0)
        ++count;
    return count;
}

QString firstCharacters(const QString &text, qsizetype count)
{
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
    for (; count > 0; --count) {
        if (finder.toNextBoundary() < 0)
            return text;
    }
    return text.left(finder.position());
}

QString beginningOf(const QString &text)
{
    constexpr int mostCharacters = 28;
    const QString line = text.simplified();
    // A statement of a dump can have megabytes; no character is longer than this many code units.
    const QString beginning = firstCharacters(line.left(mostCharacters * 32), mostCharacters);
    return beginning.size() < line.size() ? beginning + "…" : line;
}

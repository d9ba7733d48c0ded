/*
 * Turns two positions into a range of cells that leaves out its end, and such a range into text.
 * Words and lines run on from row to row as long as the wrap marks do, so a line broken over three
 * rows counts as one. Positions hold line numbers, not rows, and may name lines that the screen
 * has dropped since.
 */
#include "terminal/emulator/TerminalSelection.h"

#include <algorithm>
#include <optional>

namespace {

TerminalCell cellAt(const TerminalScreen &screen, TerminalPosition position)
{
    return screen.line(position.line).cell(position.column);
}

/// Paths, addresses and qualified names count as one word.
bool isInWord(const TerminalScreen &screen, TerminalPosition position)
{
    const TerminalLine &line = screen.line(position.line);
    // The right half of a wide character has no character of its own, so the cell to its left is
    // asked.
    const char32_t character = line.cell(position.column - line.cell(position.column).isRightHalf()).character;
    return QChar::isLetterOrNumber(character)
        || (character < 0x80 && QLatin1String("_-./~:@%+#?&").contains(QChar(character)));
}

std::optional<TerminalPosition> cellBefore(const TerminalScreen &screen, TerminalPosition position)
{
    if (position.column > 0)
        return TerminalPosition { position.line, position.column - 1 };
    const TerminalLine &above = screen.line(position.line - 1);
    if (above.wraps && above.length() > 0)
        return TerminalPosition { position.line - 1, above.length() - 1 };
    return std::nullopt;
}

TerminalPosition cellAfter(const TerminalScreen &screen, TerminalPosition position)
{
    const TerminalLine &line = screen.line(position.line);
    if (line.wraps && position.column + 1 >= line.length())
        return { position.line + 1, 0 };
    return { position.line, position.column + 1 };
}

TerminalPosition startOfWord(const TerminalScreen &screen, TerminalPosition position)
{
    while (isInWord(screen, position)) {
        const auto before = cellBefore(screen, position);
        if (!before || !isInWord(screen, *before))
            break;
        position = *before;
    }
    return position;
}

// The end is the first cell past the word, which may be column 0 of the next row. Outside a word,
// the one cell counts as the unit.
TerminalPosition endOfWord(const TerminalScreen &screen, TerminalPosition position)
{
    if (!isInWord(screen, position))
        return { position.line, position.column + 1 };
    while (isInWord(screen, position))
        position = cellAfter(screen, position);
    return position;
}

}

TerminalSelection TerminalSelection::between(const TerminalScreen &screen, TerminalPosition one, TerminalPosition other,
                                             Unit unit)
{
    TerminalPosition start = std::min(one, other);
    TerminalPosition end = std::max(one, other);
    switch (unit) {
    case Unit::character:
        if (start == end)
            return {};
        break;
    case Unit::word:
        start = startOfWord(screen, start);
        end = endOfWord(screen, end);
        break;
    case Unit::line:
        while (screen.line(start.line - 1).wraps)
            --start.line;
        while (screen.line(end.line).wraps)
            ++end.line;
        return { { start.line, 0 }, { end.line, screen.columns() } };
    }
    // With a wide character in columns 4 and 5, a start at 5 goes back to 4 and an end at 5 goes
    // on to 6, so it is taken whole.
    start.column -= cellAt(screen, start).isRightHalf();
    end.column += cellAt(screen, end).isRightHalf();
    return { start, end };
}

TerminalSelection TerminalSelection::all(const TerminalScreen &screen)
{
    // Blank lines at the end are left out, but the first line stays even if it is blank.
    qint64 last = screen.endLine() - 1;
    while (last > screen.firstLine() && std::ranges::all_of(screen.line(last).cells, &TerminalCell::isBlank))
        --last;
    return { { screen.firstLine(), 0 }, { last, screen.columns() } };
}

QString TerminalSelection::text(const TerminalScreen &screen) const
{
    QString text;
    // If the first lines have been dropped meanwhile, the text begins at column 0 of the oldest
    // one that is kept.
    for (qint64 number = std::max(start.line, screen.firstLine()); number <= end.line; ++number) {
        const TerminalLine &line = screen.line(number);
        const int first = number == start.line ? start.column : 0;
        int last = number == end.line ? std::min(end.column, line.length()) : line.length();
        // Blanks go only where the selection reaches the end of an unwrapped line; before a wrap
        // they belong to the text.
        if (!line.wraps && last == line.length()) {
            while (last > first && line.cells[last - 1].isBlank())
                --last;
        }
        for (int column = first; column < last; ++column)
            line.cells[column].appendTo(text);
        if (number < end.line && !line.wraps)
            text += '\n';
    }
    return text;
}

/*
 * Keeps all lines in one deque: the last rows() of them are the screen, those before it the
 * scroll-back. A line's number is its index plus m_firstLine, which grows as lines drop off the
 * front, so that the others keep their numbers. Cells are changed through changeRow(), which
 * widens the range that takeChangedLines() gives out, while resize() marks everything. scroll()
 * moves the content first and then erases what came free.
 */
#include "terminal/emulator/TerminalScreen.h"

#include "terminal/emulator/Rewrapping.h"

#include <algorithm>

namespace {

/// Blanks a wide character that lies across the left edge of the column, before one of its halves is replaced.
void splitAt(TerminalLine &line, int column)
{
    // A wide character in columns 4 and 5 is blanked for column 5, but stays whole for 4 and 6,
    // its outer edges.
    if (column > 0 && column < line.length() && line.cells[column].isRightHalf())
        line.cells[column - 1] = line.cells[column] = { .style = line.cells[column].style };
}

/// The cells from `first` to before `end`, made ready to be replaced.
TerminalCell *openCells(TerminalLine &line, int first, int end)
{
    splitAt(line, first);
    splitAt(line, end);
    if (line.length() < end)
        line.cells.resize(end);
    // Taken last, since the resize may move the cells. It holds only until the line changes its
    // length again.
    return line.cells.data() + first;
}

// Never lengthens the line. If a wide character in columns 4 and 5 is cut at 5, a blank stays in
// column 4.
void cutAt(TerminalLine &line, int column)
{
    splitAt(line, column);
    line.cells.resize(std::min(column, line.length()));
}

}

TerminalScreen::TerminalScreen(QSize size, bool hasScrollBack)
    : m_size(size),
      m_hasScrollBack(hasScrollBack),
      m_lines(size.height())
{
}

const TerminalLine &TerminalScreen::line(qint64 number) const
{
    static const TerminalLine none;
    return number >= m_firstLine && number < endLine() ? m_lines[number - m_firstLine] : none;
}

TerminalLine &TerminalScreen::changeRow(int row)
{
    const qint64 number = topLine() + row;
    m_changed = { std::min(m_changed.first, number), std::max(m_changed.last, number) };
    return m_lines[number - m_firstLine];
}

void TerminalScreen::put(QPoint place, const TerminalCell &cell)
{
    const int end = place.x() + 1 + cell.isWide;
    if (place.y() < 0 || place.y() >= rows() || place.x() < 0 || end > columns())
        return;
    TerminalLine &line = changeRow(place.y());
    if (place.x() == line.length() && !cell.isWide)
        return line.cells.push_back(cell);
    TerminalCell *cells = openCells(line, place.x(), end);
    cells[0] = cell;
    if (cell.isWide)
        cells[1] = { .character = 0, .style = cell.style };
}

void TerminalScreen::markWrapped(int row)
{
    if (row >= 0 && row < rows())
        m_lines[m_lines.size() - rows() + row].wraps = true;
}

void TerminalScreen::erase(QRect area, quint32 background)
{
    area &= QRect({}, m_size);
    const bool reachesEdge = area.right() == columns() - 1;
    for (int row = area.top(); row <= area.bottom(); ++row) {
        TerminalLine &line = changeRow(row);
        if (reachesEdge)
            line.wraps = false;
        // A blank end in the standard colour is not stored, but another colour needs cells to
        // carry it.
        if (reachesEdge && background == TerminalColor::standard)
            cutAt(line, area.left());
        else
            std::fill_n(openCells(line, area.left(), area.right() + 1), area.width(),
                        TerminalCell { .style = { .background = background } });
    }
    // The line above may already be in the scroll-back. Left marked, it would be joined to
    // whatever is written here next.
    const qint64 above = topLine() + area.top() - 1;
    if (reachesEdge && area.left() == 0 && above >= m_firstLine)
        m_lines[above - m_firstLine].wraps = false;
}

void TerminalScreen::scroll(QRect area, QPoint distance, quint32 background)
{
    area &= QRect({}, m_size);
    if (area.isEmpty())
        return;
    const int up = std::clamp(distance.y(), -area.height(), area.height());
    const int left = std::clamp(distance.x(), -area.width(), area.width());
    if (area.width() == columns() && left == 0)
        scrollLines(area.top(), area.bottom() + 1, up);
    else
        moveCells(area, { left, up });

    // The free rows still hold old lines after scrollLines(). In rows 2 to 6, moving up by 2
    // erases 5 and 6, moving down by 2 erases 2 and 3.
    if (up != 0)
        erase({ area.left(), up > 0 ? area.bottom() + 1 - up : area.top(), area.width(), std::abs(up) }, background);
    if (left != 0)
        erase({ left > 0 ? area.right() + 1 - left : area.left(), area.top(), std::abs(left), area.height() },
              background);
}

void TerminalScreen::scrollLines(int top, int end, int distance)
{
    if (!m_hasScrollBack || top > 0 || distance < 0) {
        const auto first = m_lines.end() - rows() + top;
        const auto last = m_lines.end() - rows() + end;
        std::rotate(first, distance > 0 ? first + distance : last + distance, last);
        changeRow(top);
        changeRow(end - 1);
        return;
    }
    // A new line at the end of the area raises topLine() by one, so the top row becomes
    // scroll-back without being moved. Rows under the area stay where they are, with higher
    // numbers.
    for (int count = 0; count < distance; ++count) {
        TerminalLine fresh;
        if (topLine() - m_firstLine >= scrollBackLimit) {
            // Its old cells and wrap mark stay until scroll() erases the rows that came free.
            fresh = std::move(m_lines.front()); // for its memory
            dropLines(1);
        }
        m_lines.insert(m_lines.end() - (rows() - end), std::move(fresh));
    }
    changeRow(rows() - 1);
}

void TerminalScreen::moveCells(QRect area, QPoint distance)
{
    // Only cells whose source is also in the area: in columns 0 to 9, going left by 3 fills 0 to 6
    // from 3 to 9.
    const QRect target = area & area.translated(-distance);
    std::vector<TerminalCell> moved;
    for (int step = 0; step < target.height(); ++step) {
        // Starts at the side that the content moves towards, so that no row is overwritten before
        // it has been read.
        const int row = distance.y() >= 0 ? target.top() + step : target.bottom() - step;
        const int source = target.left() + distance.x();
        const TerminalCell *cells = openCells(changeRow(row + distance.y()), source, source + target.width());
        // Source and target may share a row, where opening the target can blank or move the cells.
        moved.assign(cells, cells + target.width());
        std::ranges::copy(moved, openCells(changeRow(row), target.left(), target.right() + 1));
    }
}

// Zero or less drops nothing, which resize() relies on.
void TerminalScreen::dropLines(qint64 count)
{
    for (; count > 0; --count, ++m_firstLine)
        m_lines.pop_front();
}

void TerminalScreen::clearScrollBack() { dropLines(topLine() - m_firstLine); }

void TerminalScreen::setEditedRow(std::optional<int> row)
{
    m_firstEditedLine = row ? std::optional(topLine() + *row) : std::nullopt;
}

/// After a resize a line editor goes up by as many rows as it had, and draws them again. Wrapped anew, they would
/// leave a copy of the prompt behind, or have the editor erase the output above them.
void TerminalScreen::keepEditedRows(TerminalPosition &cursor, int columns)
{
    const qint64 highest = std::max<qint64>(0, *m_firstEditedLine - m_firstLine);
    qint64 index = cursor.line;
    // Goes up to the start of the wrapped line that the cursor is in, but not above the edited
    // row.
    while (index > highest && m_lines[index - 1].wraps)
        --index;
    if (index > 0)
        m_lines[index - 1].wraps = false;
    for (bool goesOn = true; goesOn && index < std::ssize(m_lines); ++index) {
        goesOn = std::exchange(m_lines[index].wraps, false);
        cutAt(m_lines[index], columns);
    }
    cursor.column = std::min(cursor.column, columns - 1);
    m_firstEditedLine = 0; // the numbers will change, but nothing above wraps into these rows any more
}

QPoint TerminalScreen::resize(QSize size, QPoint cursor)
{
    // Here lines count from the first that is kept.
    TerminalPosition top { topLine() - m_firstLine, 0 };
    TerminalPosition place { top.line + std::clamp(cursor.y(), 0, rows() - 1), std::clamp(cursor.x(), 0, columns()) };
    const auto lineCount = [this] { return qint64(m_lines.size()); };

    const qint64 countBefore = lineCount();
    while (lineCount() - 1 > place.line && std::ranges::all_of(m_lines.back().cells, &TerminalCell::isBlank))
        m_lines.pop_back();
    const bool wasFull = lineCount() == countBefore;

    if (size.width() != columns() && m_hasScrollBack) {
        if (m_firstEditedLine)
            keepEditedRows(place, size.width());
        rewrap(m_lines, size.width(), top, place);
    } else if (size.width() < columns()) {
        for (TerminalLine &line : m_lines)
            cutAt(line, size.width());
        place.column = std::min(place.column, size.width() - 1);
    }

    // A full screen keeps its last line at the bottom, any other its first at the top. The cursor stays in sight.
    top.line = std::min(place.line, std::max(wasFull ? 0 : top.line, lineCount() - size.height()));
    // Adds empty lines or cuts lines off the end. With 100 lines, the cursor in 80 and a new
    // height of 10, the top is 80 and the lines from 90 on go.
    m_lines.resize(top.line + size.height());
    m_size = size;
    dropLines(top.line - (m_hasScrollBack ? scrollBackLimit : 0));
    m_changed = { m_firstLine, endLine() - 1 };
    // Both count from the old front, so their difference still holds after lines were dropped.
    return { place.column, int(place.line - top.line) };
}

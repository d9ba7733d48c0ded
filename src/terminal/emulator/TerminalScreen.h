#pragma once

#include "terminal/emulator/TerminalLine.h"

#include <QRect>
#include <deque>
#include <limits>
#include <optional>

/// The lines of a terminal: those on the screen, and those that have scrolled off it. Places on the screen are given
/// as column and row; what lies outside it is passed over.
class TerminalScreen {
public:
    static constexpr int scrollBackLimit = 10'000;

    /// Both ends count.
    struct LineRange {
        qint64 first = std::numeric_limits<qint64>::max();
        qint64 last = std::numeric_limits<qint64>::min();
    };

    /// Without a scroll-back, lines are not wrapped anew either: the program draws them again.
    TerminalScreen(QSize size, bool hasScrollBack);

    int rows() const { return m_size.height(); }
    int columns() const { return m_size.width(); }

    qint64 firstLine() const { return m_firstLine; }
    /// The line in row 0.
    qint64 topLine() const { return endLine() - rows(); }
    qint64 endLine() const { return m_firstLine + qint64(m_lines.size()); }
    /// An empty one for a number that is not kept.
    const TerminalLine &line(qint64 number) const;
    /// The lines whose content has changed since the last call.
    LineRange takeChangedLines() { return std::exchange(m_changed, {}); }

    void put(QPoint place, const TerminalCell &cell);
    void markWrapped(int row);
    void erase(QRect area, quint32 background);
    /// Moves what is in the area up and to the left; negative distances move it the other way.
    void scroll(QRect area, QPoint distance, quint32 background);
    void clearScrollBack();
    /// From the row on, a line editor shows what is being typed; nothing when it has finished.
    void setEditedRow(std::optional<int> row);
    /// Gives the place that the cursor has afterwards. One column past the last, it waits to wrap.
    QPoint resize(QSize size, QPoint cursor);

private:
    TerminalLine &changeRow(int row);
    void scrollLines(int top, int end, int distance);
    void moveCells(QRect area, QPoint distance);
    void dropLines(qint64 count);
    void keepEditedRows(TerminalPosition &cursor, int columns);

    QSize m_size;
    bool m_hasScrollBack;
    std::deque<TerminalLine> m_lines;
    qint64 m_firstLine = 0;
    LineRange m_changed;
    std::optional<qint64> m_firstEditedLine;
};

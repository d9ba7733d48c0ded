#pragma once

#include "terminal/view/TerminalFont.h"
#include "terminal/emulator/TerminalSelection.h"

#include <QAbstractScrollArea>
#include <QElapsedTimer>
#include <QTimer>

class TerminalEmulator;
struct AccessiblePart;

/// Shows an emulator's lines with cursor and selection, scrolls through them, and gives the emulator its size.
class TerminalDisplay : public QAbstractScrollArea {
public:
    TerminalEmulator &emulator() const { return m_emulator; }

protected:
    /// The emulator outlives the display.
    explicit TerminalDisplay(TerminalEmulator &emulator);

    const TerminalSelection &selection() const { return m_selection; }
    /// It lasts until the program changes one of its lines.
    void select(const TerminalSelection &selection);
    void showComposition(const QString &text);
    void scrollToEnd();

    QSize cellSize() const { return m_font.cellSize(); }
    /// Column and row of the nearest cell in sight.
    QPoint cellAt(QPoint point) const;
    TerminalPosition positionAt(QPoint point) const;
    QRect cursorArea() const { return { cornerOf(m_cursor), cellSize() }; }

    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void scrollContentsBy(int, int) override;

private:
    void fitEmulator();
    void scheduleFrame();
    void catchUp();
    void copyRowsInSight();
    void updateLine(qint64 line);
    bool isInSight(qint64 line) const { return line >= m_topLine && line < m_topLine + std::ssize(m_rows); }
    QRect areaOf(qint64 line) const;
    AccessiblePart partAt(int row) const;
    qint64 topLine() const;
    QPoint cornerOf(TerminalPosition position) const;

    TerminalEmulator &m_emulator;
    TerminalFont m_font;
    TerminalSelection m_selection;
    QString m_composition;
    /// Where the user has scrolled to. Without one the display follows the output.
    std::optional<qint64> m_heldTopLine;
    /// As of the last frame. Painting shows this copy, which a flood of output cannot pull from under it, and only
    /// rows that look different are painted again.
    std::vector<TerminalLine> m_rows;
    qint64 m_topLine = 0;
    qint64 m_firstLine = 0;
    TerminalPosition m_cursor;
    QTimer m_frameTimer;
    QElapsedTimer m_sinceFrame;
    bool m_isCatchingUp = false;
};

#pragma once

#include "terminal/emulator/TerminalColors.h"
#include "terminal/emulator/TerminalEmulator.h"
#include "terminal/view/TerminalFont.h"

#include <QPainter>
#include <span>

/// Draws a terminal's cells on a ground that has the standard background already.
class TerminalPainter {
public:
    TerminalPainter(QPainter &painter, TerminalFont &font) : m_painter(painter), m_font(font) { }

    /// The columns from `selectedFrom` to before `selectedEnd` are shown as selected.
    void drawLine(const TerminalLine &line, QPoint corner, int selectedFrom, int selectedEnd);
    void drawCursor(const TerminalCell &cell, QPoint corner, TerminalEmulator::CursorShape shape, bool hasFocus);
    /// What an input method shows before it is typed.
    void drawComposition(const QString &text, QPoint corner);

private:
    QRect areaOf(QPoint corner, int firstColumn, int endColumn) const;
    /// Of one style.
    void drawCells(std::span<const TerminalCell> cells, QPoint corner, const TerminalColors &colors);

    QPainter &m_painter;
    TerminalFont &m_font;
};

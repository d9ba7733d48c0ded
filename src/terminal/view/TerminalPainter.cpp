#include "terminal/view/TerminalPainter.h"

#include "ui/look/DesignTokens.h"

QRect TerminalPainter::areaOf(QPoint corner, int firstColumn, int endColumn) const
{
    const QSize cell = m_font.cellSize();
    return { corner.x() + firstColumn * cell.width(), corner.y(), (endColumn - firstColumn) * cell.width(),
             cell.height() };
}

void TerminalPainter::drawLine(const TerminalLine &line, QPoint corner, int selectedFrom, int selectedEnd)
{
    const QColor selection = DesignTokens::Color::textSelection;
    if (selectedFrom < selectedEnd)
        m_painter.fillRect(areaOf(corner, selectedFrom, selectedEnd), selection);

    struct Run {
        int first;
        int end;
        TerminalColors colors;
    };
    QVarLengthArray<Run, 32> runs;
    const auto isSelected = [=](int column) { return column >= selectedFrom && column < selectedEnd; };
    for (int first = 0, end = 0; first < line.length(); first = end) {
        const TerminalStyle style = line.cells[first].style;
        while (end < line.length() && line.cells[end].style == style && isSelected(end) == isSelected(first))
            ++end;
        TerminalColors colors(style);
        if (isSelected(first))
            colors.background = selection.rgb();
        else if (style.background != TerminalColor::standard || style.isReversed)
            m_painter.fillRect(areaOf(corner, first, end), QColor(colors.background));
        runs.append({ first, end, colors });
    }
    // After all grounds, since letters may lean into the next cell.
    for (const auto &[first, end, colors] : runs)
        drawCells(std::span(line.cells).subspan(first, end - first), areaOf(corner, first, end).topLeft(), colors);
}

void TerminalPainter::drawCells(std::span<const TerminalCell> cells, QPoint corner, const TerminalColors &colors)
{
    const TerminalStyle style = cells.front().style;
    if (style.isConcealed)
        return;
    const QColor textColor(colors.text());
    m_painter.setPen(textColor);

    QVarLengthArray<quint32> glyphs;
    QVarLengthArray<QPointF> places;
    QPoint place = corner;
    for (const TerminalCell &cell : cells) {
        if (!cell.isBlank() && !cell.isRightHalf()) {
            const TerminalFont::Shape &shape = m_font.shapeOf(cell);
            if (shape.glyph) {
                glyphs.append(shape.glyph);
                places.append(place + QPoint(0, m_font.baseline()));
            }
            for (const QRect &part : shape.box)
                m_painter.fillRect(part.translated(place), QColor(colors.foreground));
            for (const QGlyphRun &run : shape.runs)
                m_painter.drawGlyphRun(place, run);
        }
        place.rx() += m_font.cellSize().width();
    }
    if (!glyphs.isEmpty()) {
        QGlyphRun run;
        run.setRawFont(m_font.face(style));
        run.setRawData(glyphs.data(), places.data(), int(glyphs.size()));
        m_painter.drawGlyphRun({}, run);
    }

    const int width = place.x() - corner.x();
    if (style.isUnderlined)
        m_painter.fillRect(corner.x(), corner.y() + m_font.baseline() + 2, width, 1, textColor);
    if (style.isStruckOut)
        m_painter.fillRect(corner.x(), corner.y() + m_font.cellSize().height() / 2, width, 1, textColor);
}

void TerminalPainter::drawCursor(const TerminalCell &cell, QPoint corner, TerminalEmulator::CursorShape shape,
                                 bool hasFocus)
{
    constexpr int thickness = 2;
    const QRect area = areaOf(corner, 0, 1 + cell.isWide);
    TerminalColors colors({ .isReversed = true });
    colors.background = QColor(DesignTokens::Color::accent).rgb();
    const QColor color(colors.background);
    if (!hasFocus) {
        for (const QRect &side : QRegion(area) - area.adjusted(1, 1, -1, -1))
            m_painter.fillRect(side, color);
        return;
    }
    switch (shape) {
    case TerminalEmulator::CursorShape::underline:
        return m_painter.fillRect(area.adjusted(0, area.height() - thickness, 0, 0), color);
    case TerminalEmulator::CursorShape::bar:
        return m_painter.fillRect(QRect(corner, QSize(thickness, area.height())), color);
    case TerminalEmulator::CursorShape::block:
        m_painter.fillRect(area, color);
        return drawCells({ &cell, 1 }, corner, colors);
    }
}

void TerminalPainter::drawComposition(const QString &text, QPoint corner)
{
    QFont font = m_font.font();
    font.setUnderline(true);
    const TerminalColors colors;
    m_painter.fillRect(QRect(corner, QSize(QFontMetrics(font).horizontalAdvance(text), m_font.cellSize().height())),
                       QColor(colors.background));
    m_painter.setFont(font);
    m_painter.setPen(QColor(colors.foreground));
    m_painter.drawText(corner + QPoint(0, m_font.baseline()), text);
}

#pragma once

#include "terminal/emulator/TerminalLine.h"

#include <QFont>
#include <QGlyphRun>
#include <QHash>
#include <QRegion>
#include <array>

/// The terminal's font as a grid of cells, and what each cell is drawn with. Laying text out is slow, so each
/// character is laid out once. Its size is the editor's at the time it is made.
class TerminalFont {
public:
    /// One of the three is set.
    struct Shape {
        /// Of `face`, for most characters: those of a line can be drawn in one go.
        quint32 glyph = 0;
        QRegion box;
        /// For combined characters and those of other fonts, from the cell's top left corner.
        QList<QGlyphRun> runs;
    };

    TerminalFont();

    const QFont &font() const { return m_font; }
    QSize cellSize() const { return m_cellSize; }
    int baseline() const { return m_baseline; }
    const QRawFont &face(const TerminalStyle &style) { return variantOf(style).face; }
    /// Valid until the next call.
    const Shape &shapeOf(const TerminalCell &cell);

private:
    struct Variant {
        QFont font;
        QRawFont face;
        QHash<quint64, Shape> shapes;
    };

    Variant &variantOf(const TerminalStyle &style);
    Shape makeShape(const TerminalCell &cell, const Variant &variant) const;

    QFont m_font;
    QSize m_cellSize;
    int m_baseline;
    std::array<std::optional<Variant>, 4> m_variants;
};

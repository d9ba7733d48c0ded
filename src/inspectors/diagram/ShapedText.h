#pragma once

#include <QFont>
#include <QGlyphRun>
#include <QList>

class QColor;
class QPainter;

/// A text in one line that is shaped once: shaping would take most of the time of a frame.
struct ShapedText {
    /// Cut where it is too wide.
    ShapedText(const QString &text, const QFont &font, double widthLimit);

    /// `start` is the middle of its left edge.
    void draw(QPainter &painter, const QPointF &start, const QColor &color) const;

    QList<QGlyphRun> glyphs;
    QSizeF size;
};

#include "inspectors/diagram/ShapedText.h"

#include <QFontMetricsF>
#include <QPainter>
#include <QTextLayout>

ShapedText::ShapedText(const QString &text, const QFont &font, double widthLimit)
{
    // Hinted letters would stand unevenly at every zoom but one.
    QFont scalableFont = font;
    scalableFont.setHintingPreference(QFont::PreferNoHinting);
    QTextLayout layout(QFontMetricsF(scalableFont).elidedText(text, Qt::ElideMiddle, widthLimit), scalableFont);
    layout.beginLayout();
    const QTextLine line = layout.createLine();
    layout.endLayout();
    glyphs = layout.glyphRuns();
    size = { line.naturalTextWidth(), line.height() };
}

void ShapedText::draw(QPainter &painter, const QPointF &start, const QColor &color) const
{
    painter.setPen(color);
    for (const QGlyphRun &run : glyphs)
        painter.drawGlyphRun(start - QPointF(0, size.height() / 2), run);
}

#include "terminal/view/TerminalFont.h"

#include "model/UserSettings.h"
#include "terminal/view/BoxDrawing.h"
#include "ui/look/DesignTokens.h"

#include <QFontMetricsF>
#include <QTextLayout>

TerminalFont::TerminalFont() : m_font(DesignTokens::Font::monospaced(settings().value(UserSettings::editorFontSize)))
{
    m_font.setStyleStrategy(QFont::PreferDefault); // shaping places the marks; single cells form no ligatures
    const QFontMetricsF metrics(m_font);
    m_cellSize = { qRound(metrics.horizontalAdvance('0')), qCeil(metrics.height()) };
    m_baseline = qRound(metrics.ascent());
}

TerminalFont::Variant &TerminalFont::variantOf(const TerminalStyle &style)
{
    std::optional<Variant> &variant = m_variants[style.isBold + 2 * style.isItalic];
    if (!variant) {
        QFont font = m_font;
        font.setBold(style.isBold);
        font.setItalic(style.isItalic);
        variant = Variant { font, QRawFont::fromFont(font) };
    }
    return *variant;
}

const TerminalFont::Shape &TerminalFont::shapeOf(const TerminalCell &cell)
{
    constexpr int mostShapes = 10'000;
    Variant &variant = variantOf(cell.style);
    const quint64 key = quint64(cell.character) | quint64(cell.firstMark) << 21 | quint64(cell.secondMark) << 42;
    if (const auto known = variant.shapes.constFind(key); known != variant.shapes.cend())
        return *known;
    if (variant.shapes.size() >= mostShapes)
        variant.shapes.clear();
    return *variant.shapes.insert(key, makeShape(cell, variant));
}

TerminalFont::Shape TerminalFont::makeShape(const TerminalCell &cell, const Variant &variant) const
{
    if (const QRegion box = boxDrawingShape(cell.character, m_cellSize); !box.isEmpty())
        return { .box = box };

    QString text;
    cell.appendTo(text);
    text = text.normalized(QString::NormalizationForm_C);
    if (const QList<quint32> glyphs = variant.face.glyphIndexesForString(text);
        glyphs.size() == 1 && glyphs[0] && !cell.isWide)
        return { .glyph = glyphs[0] };

    QTextLayout layout(text, variant.font);
    layout.beginLayout();
    QTextLine line = layout.createLine();
    layout.endLayout();
    const int width = m_cellSize.width() * (1 + cell.isWide);
    line.setPosition({ std::floor((width - line.naturalTextWidth()) / 2), m_baseline - line.ascent() });
    return { .runs = layout.glyphRuns() };
}

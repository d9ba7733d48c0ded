#include "grid/table/CellTextPainter.h"

#include <QGlyphRun>
#include <QPainter>

static constexpr char16_t endOfCyrillic = 0x500;

static QFont italic(QFont font)
{
    font.setItalic(true);
    return font;
}

CellTextPainter::CellTextPainter(const QFont &font)
    : m_font(font),
      m_joiningFont(font),
      m_metrics(font),
      m_rawFont(QRawFont::fromFont(font)),
      m_italicRawFont(QRawFont::fromFont(italic(font))),
      m_italicNull(m_italicRawFont.glyphIndexesForString("NULL")),
      m_advance(m_metrics.horizontalAdvance('0')),
      m_glyphIndexes(endOfCyrillic),
      m_ellipsis(m_rawFont.glyphIndexesForString("…").value(0))
{
    m_joiningFont.setStyleStrategy(QFont::PreferDefault);
    for (char16_t code = ' '; code < endOfCyrillic; ++code) {
        if (const QChar character(code); character.isPrint() && !character.isMark())
            m_glyphIndexes[code] = m_rawFont.glyphIndexesForString(character).value(0);
    }
}

bool CellTextPainter::hasGlyphsFor(QStringView text) const
{
    return std::ranges::all_of(text, [this](QChar character) {
        return character.unicode() < endOfCyrillic && m_glyphIndexes[character.unicode()];
    });
}

qreal CellTextPainter::widthOf(const QString &text) const
{
    return hasGlyphsFor(text) ? text.size() * m_advance : m_metrics.horizontalAdvance(text);
}

void CellTextPainter::draw(QPainter &painter, const QRect &rect, const CellText &cell)
{
    const auto room = qsizetype(rect.width() / m_advance);
    const qreal baseline = qRound(rect.top() + (rect.height() - m_metrics.height()) / 2 + m_metrics.ascent());

    if (!hasGlyphsFor(QStringView(cell.text).left(room + 1))) {
        // Twice the room, for marks and surrogates take none of their own.
        const QString shown = m_metrics.elidedText(cell.text.left(2 * room + 2), Qt::ElideRight, rect.width());
        painter.setFont(shown.isRightToLeft() ? m_joiningFont : m_font);
        painter.setPen(cell.color);
        painter.drawText(QPointF(rect.left(), baseline), shown);
        return;
    }

    const qsizetype count = std::min(cell.text.size(), room);
    const bool isCut = count < cell.text.size();
    const qreal left = cell.isRightAligned ? rect.left() + rect.width() - count * m_advance : rect.left();
    const bool isItalic = cell.isItalic && !isCut;
    Glyphs &glyphs = m_collected[{ QColor(cell.color).rgba(), isItalic }];
    for (qsizetype place = 0; place < count; ++place) {
        glyphs.indexes.append(isItalic                          ? m_italicNull[place]
                                  : isCut && place == count - 1 ? m_ellipsis
                                                                : m_glyphIndexes[cell.text[place].unicode()]);
        glyphs.positions.append({ left + place * m_advance, baseline });
    }
}

void CellTextPainter::finish(QPainter &painter)
{
    for (const auto &[style, glyphs] : std::exchange(m_collected, {})) {
        const auto [color, isItalic] = style;
        QGlyphRun run;
        run.setRawFont(isItalic ? m_italicRawFont : m_rawFont);
        run.setGlyphIndexes(glyphs.indexes);
        run.setPositions(glyphs.positions);
        painter.setPen(QColor::fromRgba(color));
        painter.drawGlyphRun({}, run);
    }
}

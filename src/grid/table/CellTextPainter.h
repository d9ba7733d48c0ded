#pragma once

#include "grid/table/CellText.h"

#include <QFontMetricsF>
#include <QRawFont>
#include <map>
#include <vector>

class QPainter;

/// Draws the texts of a frame. Laying out text is most of a frame's time, and a monospaced font needs none for the
/// European alphabets: their glyphs are collected and drawn in one call for each colour.
class CellTextPainter {
public:
    explicit CellTextPainter(const QFont &font);

    qreal widthOf(const QString &text) const;

    /// What does not fit ends in "…". The text may not appear before `finish`.
    void draw(QPainter &painter, const QRect &rect, const CellText &cell);
    void finish(QPainter &painter);

private:
    struct Glyphs {
        QList<quint32> indexes;
        QList<QPointF> positions;
    };

    bool hasGlyphsFor(QStringView text) const;

    QFont m_font;
    /// With shaping, without which Arabic cannot be read.
    QFont m_joiningFont;
    QFontMetricsF m_metrics;
    QRawFont m_rawFont;
    QRawFont m_italicRawFont;
    QList<quint32> m_italicNull;
    qreal m_advance;
    /// By character; 0 for those that need layout.
    std::vector<quint32> m_glyphIndexes;
    quint32 m_ellipsis;
    /// By colour, and whether they are italic.
    std::map<std::pair<QRgb, bool>, Glyphs> m_collected;
};

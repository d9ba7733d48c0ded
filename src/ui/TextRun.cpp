#include "ui/TextRun.h"

#include "ui/look/DesignTokens.h"

#include <QPainter>

void drawRun(QPainter &painter, QRect &room, const QString &text, const QFont &font, const QColor &color)
{
    if (text.isEmpty())
        return;
    const QFontMetrics metrics(font);
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(room, Qt::AlignVCenter | Qt::TextSingleLine,
                     metrics.elidedText(text, Qt::ElideRight, room.width()));
    room.adjust(std::min(metrics.horizontalAdvance(text), room.width()), 0, 0, 0);
}

void drawTrailingRun(QPainter &painter, QRect &room, const QString &text, const QFont &font, const QColor &color)
{
    if (text.isEmpty())
        return;
    QRect end = room;
    end.setLeft(room.right() - std::min(QFontMetrics(font).horizontalAdvance(text), room.width() / 2));
    room.setRight(end.left() - DesignTokens::Metric::gap);
    drawRun(painter, end, text, font, color);
}

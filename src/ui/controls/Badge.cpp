#include "ui/controls/Badge.h"

#include "ui/look/Look.h"

#include <QPainter>

using namespace DesignTokens;

Badge::Badge(const QString &text, DynamicColor color, QWidget *parent) : QWidget(parent), m_text(text), m_color(color)
{
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setAccessibleName(text);
}

QSize Badge::sizeFor(const QString &text)
{
    return { QFontMetrics(Font::footnoteSemibold()).horizontalAdvance(text) + 12, 16 };
}

void Badge::draw(QPainter &painter, const QRect &rect, const QString &text, DynamicColor color)
{
    Look::drawPanel(painter, rect, color.withAlpha(0.10), Qt::transparent, 4);
    painter.setFont(Font::footnoteSemibold());
    painter.setPen(color);
    painter.drawText(rect, Qt::AlignCenter, text);
}

void Badge::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    draw(painter, rect(), m_text, m_color);
}

#include "ui/Badge.h"

#include "ui/Look.h"

#include <QPainter>

using namespace DesignTokens;

Badge::Badge(const QString &text, DynamicColor color, QWidget *parent) : QWidget(parent), m_text(text), m_color(color)
{
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setAccessibleName(text);
}

QSize Badge::sizeHint() const
{
    return { QFontMetrics(Font::system(10, QFont::DemiBold)).horizontalAdvance(m_text) + 12, 16 };
}

void Badge::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), m_color.withAlpha(0.10), Qt::transparent, 4);
    painter.setFont(Font::system(10, QFont::DemiBold));
    painter.setPen(m_color);
    painter.drawText(rect(), Qt::AlignCenter, m_text);
}

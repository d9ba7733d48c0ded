#include "ai/chat/panel/GroundButton.h"

#include "ui/look/Look.h"

#include <QPainter>

using namespace DesignTokens;

GroundButton::GroundButton(const QString &accessibleName, DynamicColor fill, DynamicColor border, int radius)
    : m_fill(fill),
      m_border(border),
      m_radius(radius)
{
    setAccessibleName(accessibleName);
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::TabFocus);
}

void GroundButton::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), isEnabled() ? m_fill : Color::hover, hasFocus() ? Color::accent : m_border,
                    m_radius);
    if (isEnabled() && (isDown() || underMouse()))
        Look::drawPanel(painter, rect(), isDown() ? Color::accentTint : Color::hover, Qt::transparent, m_radius);
    icon().paint(&painter, QStyle::alignedRect(layoutDirection(), Qt::AlignCenter, iconSize(), rect()), Qt::AlignCenter,
                 isEnabled() ? QIcon::Normal : QIcon::Disabled);
}

#include "ui/controls/Card.h"

#include "ui/look/Look.h"

#include <QPainter>

using namespace DesignTokens;

Card::Card(DynamicColor fill, DynamicColor border, QWidget *parent)
    : QWidget(parent),
      m_fill(fill),
      m_border(border) { }

void Card::setColors(DynamicColor fill, DynamicColor border)
{
    m_fill = fill;
    m_border = border;
    update();
}

void Card::setRadius(int radius)
{
    m_radius = radius;
    update();
}

void Card::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    Look::drawPanel(painter, rect(), m_fill, m_border, m_radius);
}

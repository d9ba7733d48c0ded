#include "ui/look/BNThemedView.h"

#include <QPainter>

using namespace DesignTokens;

BNThemedView::BNThemedView(DynamicColor fillColor, Qt::Edges hairlines, QWidget *parent)
    : QWidget(parent),
      m_fillColor(fillColor),
      m_hairlines(hairlines)
{
    setContentsMargins(hairlines.testFlag(Qt::LeftEdge), hairlines.testFlag(Qt::TopEdge),
                       hairlines.testFlag(Qt::RightEdge), hairlines.testFlag(Qt::BottomEdge));
}

void BNThemedView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.fillRect(rect(), m_fillColor);
    const std::pair<Qt::Edge, QRect> lines[] {
        { Qt::LeftEdge, { 0, 0, 1, height() } },
        { Qt::TopEdge, { 0, 0, width(), 1 } },
        { Qt::RightEdge, { width() - 1, 0, 1, height() } },
        { Qt::BottomEdge, { 0, height() - 1, width(), 1 } },
    };
    for (const auto &[edge, line] : lines) {
        if (m_hairlines.testFlag(edge))
            painter.fillRect(line, Color::separator);
    }
}

#include "ui/controls/CodeLabel.h"

#include "ui/look/Look.h"

#include <QPainter>

using namespace DesignTokens;

CodeLabel::CodeLabel(const QString &text, QWidget *parent) : Label(text, Font::monoSmall(), Color::label, parent)
{
    setContentsMargins(Metric::gap, 4, Metric::gap, 4);
    setWordWrap(true);
    setTextInteractionFlags(Qt::TextSelectableByMouse);
}

void CodeLabel::paintEvent(QPaintEvent *event)
{
    {
        QPainter painter(this);
        Look::drawPanel(painter, rect(), Color::hover, Color::clear, Metric::controlRadius);
    }
    Label::paintEvent(event);
}

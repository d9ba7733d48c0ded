#include "grid/GridStrip.h"

#include "ui/Labels.h"

#include <QHBoxLayout>

using namespace DesignTokens;

GridStrip::GridStrip(Qt::Edge tableEdge, const QFont &font, QWidget *parent)
    : BNThemedView(Color::windowBackground, tableEdge, parent),
      m_label(new ElidedLabel({}, font, Color::secondaryLabel))
{
    setFixedHeight(tableEdge == Qt::BottomEdge ? Metric::tableRow : Metric::footer);
    auto *layout = new QHBoxLayout(this);
    layout->setContentsMargins(Metric::gap, 0, Metric::gap, 0);
    layout->setSpacing(Metric::gap);
    layout->addWidget(m_label, 1);
    hide();
    parent->layout()->addWidget(this);
}

void GridStrip::setText(const QString &text) { m_label->setText(text); }

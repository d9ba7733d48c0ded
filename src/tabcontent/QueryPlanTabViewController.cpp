#include "tabcontent/QueryPlanTabViewController.h"

#include "ui/Labels.h"

#include <QBoxLayout>

using namespace DesignTokens;

QueryPlanTabViewController::QueryPlanTabViewController(const TabModel &tab, TabsCoordinator &tabs)
    : TabViewController(tab, tabs)
{
    auto *column = new QVBoxLayout(this);
    column->addWidget(new Label("Query Plan", Font::body(), Color::tertiaryLabel), 0, Qt::AlignCenter);
}

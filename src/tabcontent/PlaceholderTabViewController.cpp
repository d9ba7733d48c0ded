#include "tabcontent/PlaceholderTabViewController.h"

#include "tabcontent/TabCellView.h"
#include "ui/EmptyStateView.h"

#include <QBoxLayout>

PlaceholderTabViewController::PlaceholderTabViewController(const TabModel &tab, TabsCoordinator &tabs)
    : TabViewController(tab, tabs)
{
    auto *column = new QVBoxLayout(this);
    column->addWidget(new EmptyStateView(tabSymbolName(tab.kind), tab.title, "This version cannot show such a tab."));
}

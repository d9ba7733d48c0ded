#include "tabcontent/frame/PlaceholderTabViewController.h"

#include "tabcontent/frame/TabCellView.h"
#include "ui/feedback/EmptyStateView.h"

#include <QBoxLayout>

PlaceholderTabViewController::PlaceholderTabViewController(const TabModel &tab, TabsCoordinator &tabs)
    : TabViewController(tab, tabs)
{
    auto *column = new QVBoxLayout(this);
    column->addWidget(new EmptyStateView(tabSymbolName(tab.kind), tab.title, "This version cannot show such a tab."));
}

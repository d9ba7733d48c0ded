#include "tabcontent/ERDTabViewController.h"

#include "inspectors/diagram/ERDViewController.h"

#include <QBoxLayout>

ERDTabViewController::ERDTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
    : TabViewController(tab, tabs)
{
    auto *diagram = new ERDViewController(connections);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(diagram);
    setFocusProxy(diagram);
}

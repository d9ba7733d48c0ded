#include "tabcontent/ERDTabViewController.h"

#include "connections/ConnectionManager.h"
#include "inspectors/diagram/ERDViewController.h"

#include <QBoxLayout>

ERDTabViewController::ERDTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
    : TabViewController(tab, tabs)
{
    auto *diagram = new ERDViewController;
    const auto showSchema = [diagram, &connections] { diagram->setSchema(connections.currentSchema()); };
    connect(&connections, &ConnectionManager::currentSchemaChanged, this, showSchema);
    showSchema();
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(diagram);
    setFocusProxy(diagram);
}

#include "tabcontent/ERDTabViewController.h"

#include "connections/ConnectionManager.h"
#include "inspectors/diagram/ERDViewController.h"
#include "model/engine/DatabaseEngine.h"
#include "platform/waiting/Await.h"

#include <QBoxLayout>

ERDTabViewController::ERDTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
    : TabViewController(tab, tabs),
      m_connections(connections)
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

/// Others may have changed the tables meanwhile.
void ERDTabViewController::showEvent(QShowEvent *)
{
    if (m_connections.engineOf<SQLDatabaseEngine>(connectionId()))
        launch(m_connections.readSchema());
}

#include "app/window/TabFactory.h"

#include "tabcontent/ERDTabViewController.h"
#include "tabcontent/frame/PlaceholderTabViewController.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/TableTabViewController.h"
#include "tabcontent/mongo/MongoCollectionTabViewController.h"
#include "tabcontent/mongo/MongoQueryTabViewController.h"
#include "tabcontent/mongo/SchemaMapTabViewController.h"

TabViewController *makeTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
{
    switch (tab.kind.type()) {
    case TabKind::Type::sql: return new SQLTabViewController(tab, tabs, connections);
    case TabKind::Type::table: return new TableTabViewController(tab, tabs, connections);
    case TabKind::Type::mongoQuery: return new MongoQueryTabViewController(tab, tabs, connections);
    case TabKind::Type::collection: return new MongoCollectionTabViewController(tab, tabs, connections);
    case TabKind::Type::schemaMap: return new SchemaMapTabViewController(tab, tabs, connections);
    case TabKind::Type::erd: return new ERDTabViewController(tab, tabs, connections);
    default: return new PlaceholderTabViewController(tab, tabs);
    }
}

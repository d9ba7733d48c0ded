#include "app/window/TabFactory.h"

#include "tabcontent/PlaceholderTabViewController.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/TableTabViewController.h"

TabViewController *makeTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
{
    switch (tab.kind.type()) {
    case TabKind::Type::sql: return new SQLTabViewController(tab, tabs, connections);
    case TabKind::Type::table: return new TableTabViewController(tab, tabs, connections);
    default: return new PlaceholderTabViewController(tab, tabs);
    }
}

#include "app/features/Features.h"
#include "tabcontent/QueryPlanTabViewController.h"
#include "tabcontent/SQLTabViewController.h"

void addSQLTabs(Services &services, MainWindowController &)
{
    services.tabFactory.add<SQLTabViewController>(TabKind::Type::sql);
    services.tabFactory.add(TabKind::Type::queryPlan, [&services](const TabModel &tab) {
        return new QueryPlanTabViewController(tab, services.tabs);
    });
}

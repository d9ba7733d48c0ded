#include "app/features/Features.h"
#include "model/NotificationNames.h"
#include "tabcontent/ERDTabViewController.h"
#include "tabcontent/TableTabViewController.h"

void addTableTabs(Services &services, MainWindowController &window)
{
    services.tabFactory.add<TableTabViewController>(TabKind::Type::table);
    services.tabFactory.add<ERDTabViewController>(TabKind::Type::erd);

    notifications().observe(brindleBrowseTable, &window, [&services](const BrowseTableRequest &request) {
        services.tabs.openTab(TabKind::table({ request.table.schema, request.table.name }), request.isPreview,
                              request.filter);
    });
}

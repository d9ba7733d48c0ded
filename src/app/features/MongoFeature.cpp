#include "app/features/Features.h"
#include "model/NotificationNames.h"
#include "tabcontent/mongo/MongoCollectionTabViewController.h"
#include "tabcontent/mongo/MongoQueryTabViewController.h"
#include "tabcontent/mongo/SchemaMapTabViewController.h"

void addMongoTabs(Services &services, MainWindowController &window)
{
    services.tabFactory.add<MongoQueryTabViewController>(TabKind::Type::mongoQuery);
    services.tabFactory.add<MongoCollectionTabViewController>(TabKind::Type::collection);
    services.tabFactory.add<SchemaMapTabViewController>(TabKind::Type::schemaMap);

    services.tabs.setQueryKind([&connections = services.connections](const QUuid &id) {
        // The saved record may have been edited since the session was opened.
        const auto &active = connections.activeConnection();
        const auto connection = active && active->id == id ? active : connections.connection(id);
        return connection && connection->type == DatabaseType::mongodb ? TabKind::mongoQuery() : TabKind::sql();
    });

    notifications().observe(brindleBrowseCollection, &window, [&services](const BrowseCollectionRequest &request) {
        services.tabs.openTab(TabKind::collection({ request.database, request.name }), request.isPreview);
    });
    notifications().observe(brindleOpenMongoQuery, &window, [&](const MongoQueryRequest &request) {
        services.tabs.openTab(TabKind::mongoQuery());
        if (auto *tab = qobject_cast<MongoQueryTabViewController *>(window.visibleTab()))
            tab->loadQuery(request.text, request.database);
    });
}

#include "ai/chat/AIChatPanelView.h"
#include "ai/service/AIService.h"
#include "app/features/Features.h"
#include "app/window/SidePane.h"
#include "editor/QueryEditorViewController.h"
#include "model/NotificationNames.h"
#include "model/engine/DatabaseError.h"
#include "notebooks/NotebookViewController.h"
#include "tabcontent/NotebookTabViewController.h"
#include "tabcontent/QueryTabViewController.h"
#include "tabcontent/RecordedRun.h"

static void followSession(AIAssistantContext *context, Services &services, MainWindowController &window)
{
    notifications().observe(brindleTabsDidChange, &window,
                            [context, &window] { context->setTabInSight(window.visibleTab()); });
    notifications().observe(brindleConnected, context, [context](const ConnectedInfo &info) {
        context->setConnected(info.connection, info.schema);
    });
    notifications().observe(brindleDisconnected, context, [context] { context->setDisconnected(); });
    notifications().observe(brindleBrowseTable, context,
                            [context](const BrowseTableRequest &request) { context->setActiveTable(request.table); });
    QObject::connect(&services.connections, &ConnectionManager::schemaRefreshed, context, [context, &services] {
        context->setSchema(*services.connections.currentSchema(), services.connections.activePlace()->database);
    });
    services.tabFactory.whenMade<TabViewController>([context](TabViewController &tab) {
        QObject::connect(&tab, &TabViewController::queryRan, context,
                         [context, &tab](const QString &query, const std::optional<QString> &error) {
                             if (tab.isVisible())
                                 context->setTabInSight(&tab);
                             context->noteRun(query, error, &tab);
                         });
    });
}

static bool insertIntoEditor(const MainWindowController &window, const QString &code)
{
    const auto *notebook = qobject_cast<NotebookTabViewController *>(window.visibleTab());
    if (notebook && notebook->inner()) {
        notebook->inner()->insertQuery(code);
        return true;
    }
    auto *tab = qobject_cast<QueryTabViewController *>(window.visibleTab());
    if (tab) {
        tab->editor().insertText(code);
        tab->editor().setFocus();
    }
    return tab;
}

static QCoro::Task<RunReport<QueryResult>> runProposedQuery(const ConnectionManager &connections, UserRun &run,
                                                            const QString &sql)
{
    const auto engine = connections.activeEngineAs<SQLDatabaseEngine>();
    if (!engine)
        throw DatabaseError::notConnected();
    return runReadOnlyAndRecord(run, engine, *connections.activeConnection(), sql, mostChatRows);
}

void addAssistant(Services &services, MainWindowController &window)
{
    auto *context = new AIAssistantContext(&services.owner);
    followSession(context, services, window);

    SidePane &column = window.rightColumn();
    column.setContentMaker([context, &services, &window] {
        return new AIChatPanelView(AIService::shared(), *context, std::bind_front(insertIntoEditor, std::cref(window)),
                                   std::bind_front(runProposedQuery, std::cref(services.connections)));
    });
    const auto toggleAIPanel = [&column] {
        column.content() ? column.toggle() : column.setOpen(true);
        if (column.isOpen())
            column.content()->setFocus();
    };
    handleCommand(&window, Command::toggleAI, toggleAIPanel);
    notifications().observe(brindleToggleAIPanel, &window, toggleAIPanel);
}

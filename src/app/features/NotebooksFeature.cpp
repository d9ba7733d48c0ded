#include "app/features/Features.h"
#include "model/NotificationNames.h"
#include "platform/Folders.h"
#include "platform/Log.h"
#include "sidebar/SidebarContainerViewController.h"
#include "sidebar/SidebarSection.h"
#include "tabcontent/NotebookTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "ui/feedback/ToastManager.h"

static SidebarSection sectionOf(const NotebookStore &store, MainWindowController &window)
{
    SidebarSection section { .title = "NOTEBOOKS" };
    for (const NotebookEntry &entry : store.notebooks()) {
        const auto open = [path = entry.path] { notifications().post(brindleOpenNotebook, { path }); };
        const auto enter = [open, &window] {
            open();
            if (TabViewController *tab = window.visibleTab())
                (tab->focusWidget() ? tab->focusWidget() : tab)->setFocus();
        };
        section.items.push_back({ .id = entry.name,
                                  .title = notebookTitle(entry.path),
                                  .symbolName = "book",
                                  .onSelect = open,
                                  .onOpen = enter });
    }
    return section;
}

void addNotebooks(Services &services, MainWindowController &window)
{
    auto *store = new NotebookStore(applicationSupportFolder(), &services.owner);
    services.tabFactory.add(TabKind::Type::notebook, [&services, store](const TabModel &tab) {
        return new NotebookTabViewController(tab, services.tabs, services.connections, *store);
    });
    services.quitSteps.add(QuitSteps::Stage::endWork, "Saving the notebooks", std::chrono::seconds(30),
                           [] { return asTask(NotebookFile::pendingWork()); });

    auto *toasts = new ToastManager(&window.tabContents());
    notifications().observe(
        brindleOpenNotebook, &window, [&services, store, toasts](const OpenNotebookRequest &request) {
            if (services.tabs.activeTabSet())
                NotebookTabViewController::open(request.filePath, services.tabs, *store);
            else
                toasts->show("Choose a connection first", "A notebook opens among its tabs.", ToastStyle::info);
        });
    notifications().observe(brindleNotebooksChanged, &window,
                            [&window, store] { window.sidebar().setSection(sectionOf(*store, window)); });
    store->refresh();
    logInfo("Notebook", QString("store initialized, count=%1").arg(store->notebooks().size()));
}

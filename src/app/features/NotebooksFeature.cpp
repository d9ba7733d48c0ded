#include "app/features/Features.h"
#include "model/NotificationNames.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"
#include "sidebar/SidebarContainerViewController.h"
#include "sidebar/SidebarSection.h"
#include "tabcontent/NotebookTabViewController.h"
#include "ui/Commands.h"
#include "ui/overlays/PathPanel.h"
#include "ui/overlays/Sheet.h"

static SidebarSection sectionOf(const NotebookStore &store, MainWindowController &window)
{
    SidebarSection section { .title = "NOTEBOOKS" };
    for (const NotebookEntry &entry : store.notebooks()) {
        const auto open = [path = entry.path, &window] {
            notifications().post(brindleOpenNotebook, { path });
            if (!Sheet::topmostIn(&window))
                window.setFocus();
        };
        section.items.push_back(
            { .id = entry.name, .title = notebookTitle(entry.path), .symbolName = "book", .onOpen = open });
    }
    return section;
}

/// The sidebar lists those of one folder only.
static void chooseNotebook(const NotebookStore &store, QWidget *window)
{
    auto *panel = new PathPanel(window, "Open Notebook", store.folder(),
                                QString("Notebook files (*.%1)").arg(notebookExtension));
    QObject::connect(panel, &QFileDialog::fileSelected,
                     [](const QString &path) { notifications().post(brindleOpenNotebook, { path }); });
    panel->open();
}

/// A notebook that is asked for while no connection has tabs opens after the next connect.
static void observeRequestsToOpen(TabsCoordinator &tabs, const NotebookStore &store, const QObject &owner)
{
    const auto wanted = std::make_shared<QString>();
    const auto openWanted = [wanted, &tabs, &store] {
        if (!wanted->isEmpty() && tabs.requireConnection())
            launch(NotebookTabViewController::open(std::exchange(*wanted, {}), &tabs, &store));
    };
    notifications().observe(brindleOpenNotebook, &owner, [wanted, openWanted](const OpenNotebookRequest &request) {
        *wanted = request.filePath;
        openWanted();
    });
    notifications().observe(brindleConnected, &owner, openWanted);
}

void addNotebooks(Services &services, MainWindowController &window)
{
    auto *store = new NotebookStore(applicationSupportFolder(), &services.owner);
    services.tabFactory.add(TabKind::Type::notebook, [&services, store](const TabModel &tab) {
        return new NotebookTabViewController(tab, services.tabs, services.connections, *store);
    });
    services.quitSteps.add(QuitSteps::Stage::endWork, "Saving the notebooks", std::chrono::seconds(30),
                           [] { return asTask(NotebookFile::pendingWork()); });

    handleCommand(&window, Command::openNotebook, [store, &window] { chooseNotebook(*store, &window); });
    observeRequestsToOpen(services.tabs, *store, window);
    notifications().observe(brindleNotebooksChanged, &window,
                            [&window, store] { window.sidebar().setSection(sectionOf(*store, window)); });
    store->refresh();
    logInfo("Notebook", QString("store initialized, count=%1").arg(store->notebooks().size()));
}

#include "app/features/Features.h"
#include "palette/CommandPaletteView.h"
#include "palette/PaletteItems.h"
#include "sidebar/SidebarContainerViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "ui/Commands.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/KeyablePanel.h"
#include "ui/overlays/Popover.h"
#include "ui/overlays/Sheet.h"

static KeyablePanel *openPalette(const ConnectionManager &connections, MainWindowController &window,
                                 ToastManager *toasts)
{
    const auto isSameConnection = whileSame([&connections] {
        const auto &active = connections.activeConnection();
        return active ? active->id : QUuid();
    });
    constexpr int lift = 50;
    auto *view = new CommandPaletteView(
        loadPaletteItems({
            .tables = connections.currentSchema().value_or(SchemaInfo()).tables(),
            .connections = connections.connections(),
            .activeConnection = connections.activePlace(),
            .connectTo = [&window](const Connection &connection) { window.sidebar().connectTo(connection); },
        }),
        isSameConnection);
    auto *panel = new KeyablePanel(view, &window, lift);
    QObject::connect(view, &CommandPaletteView::dismissed, panel, &KeyablePanel::dismiss);
    QObject::connect(view, &CommandPaletteView::outdated, toasts, [toasts] {
        toasts->show("Nothing was done", "The choice belongs to the connection that was open before.",
                     ToastStyle::info);
    });
    return panel;
}

static void switchToTable(TabsCoordinator &tabs, MainWindowController &window)
{
    for (const TabModel &tab : tabs.activeTabSet()->tabs) {
        if (tab.kind.type() == TabKind::Type::table || tab.kind.type() == TabKind::Type::collection)
            return tabs.activateTab(tab.id);
    }
    if (!window.sidebar().isVisible())
        dispatchCommand(Command::toggleSidebar);
    window.sidebar().focusSchemaTree();
}

/// The commands that stand in no menu.
static void offerModeCommands(Services &services, MainWindowController &window)
{
    const auto isSQL = [&services] { return services.connections.activeEngineAs<SQLDatabaseEngine>() != nullptr; };
    const auto isMongo
        = [&services] { return services.connections.activeEngineAs<DocumentDatabaseEngine>() != nullptr; };
    const auto hasTabs = [&services] { return services.tabs.activeTabSet() != nullptr; };
    const auto opener = [&services](const TabKind &kind) { return [&services, kind] { services.tabs.openTab(kind); }; };

    handleCommand(&window, Command::switchToSQL, [&services] { services.tabs.openQueryTab(); }, hasTabs);
    handleCommand(&window, Command::switchToTable, [&] { switchToTable(services.tabs, window); }, hasTabs);
    handleCommand(&window, Command::switchToERD, opener(TabKind::erd()), isSQL);
    handleCommand(
        &window, Command::switchToNotebook,
        [&services] { services.tabs.openTab(TabKind::notebook(QUuid::createUuid())); }, hasTabs);
    handleCommand(&window, Command::openSchemaMap, opener(TabKind::schemaMap()), isMongo);
    handleCommand(&window, Command::newMongoShell, opener(TabKind::mongoQuery()), isMongo);
    handleCommand(&window, Command::openDrift, opener(TabKind::drift()), isSQL);
}

void addPalette(Services &services, MainWindowController &window)
{
    offerModeCommands(services, window);
    const auto panel = std::make_shared<QPointer<KeyablePanel>>();
    auto *toasts = new ToastManager(&window.tabContents());
    const auto toggle = [panel, toasts, &services, &window] {
        // The key may come from a popover or from the settings window.
        closePopups();
        window.bringForward();
        if (*panel && (*panel)->isVisible())
            (*panel)->dismiss();
        else
            *panel = openPalette(services.connections, window, toasts);
    };
    handleCommand(&window, Command::commandPalette, toggle, [&window] { return !Sheet::topmostIn(&window); });
}

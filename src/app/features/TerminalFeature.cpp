#include "app/features/Features.h"
#include "app/terminal/TerminalTabViewController.h"
#include "app/terminal/WindowTerminals.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "sidebar/SidebarContainerViewController.h"
#include "sidebar/switcher/SwitcherActions.h"
#include "ui/Commands.h"

using namespace std::chrono_literals;

namespace {

void observeRequests(WindowTerminals *terminals)
{
    notifications().observe(brindleOpenTerminal, terminals, [terminals](const OpenTerminalRequest &request) {
        launch(terminals->openTerminal(request.connectionID));
    });
    notifications().observe(brindleTerminalToggleDrawer, terminals, [terminals] { terminals->toggleDrawer(); });
    notifications().observe(brindleTerminalDetachToDrawer, terminals,
                            [terminals](const TerminalSessionInfo &info) { terminals->moveToDrawer(info.sessionID); });
    notifications().observe(brindleTerminalRunCommand, terminals, [terminals](const TerminalCommandRequest &request) {
        if (const auto preset = fromRawValue<CliPreset>(request.preset))
            terminals->connectVia(*preset, request.sessionID);
    });
}

void offerCommands(MainWindowController &window, const WindowTerminals *terminals)
{
    handleCommand(&window, Command::newTerminal, [] { notifications().post(brindleOpenTerminal, {}); });
    handleCommand(&window, Command::toggleTerminalDrawer, [] { notifications().post(brindleTerminalToggleDrawer); });
    handleCommand(
        &window, Command::detachTerminal,
        [terminals] { notifications().post(brindleTerminalDetachToDrawer, { *terminals->activeTerminalSessionID() }); },
        [terminals] { return terminals->activeTerminalSessionID().has_value(); });
    window.sidebar().switcherActions().menuItems
        << SwitcherActions::MenuItem { "Open Terminal", "terminal", [](const Connection &connection) {
                                          notifications().post(brindleOpenTerminal, { connection.id });
                                      } };
}

}

void addTerminal(Services &services, MainWindowController &window)
{
    auto *coordinator = new TerminalCoordinator(&services.owner);
    auto *terminals = new WindowTerminals(services, window, *coordinator);
    observeRequests(terminals);
    offerCommands(window, terminals);
    services.tabFactory.add(TabKind::Type::terminal, [&services, coordinator](const TabModel &tab) {
        return new TerminalTabViewController(tab, services.tabs, *coordinator);
    });

    services.quitSteps.add(QuitSteps::Stage::endWork, "Ending the terminals", 2s, [coordinator, terminals] {
        terminals->rememberDrawerHeight();
        return coordinator->terminateAll(1500ms);
    });
}

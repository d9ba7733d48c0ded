#pragma once

#include "app/QuitSteps.h"
#include "app/window/TabFactory.h"
#include "bridge/CLIConnectionHandler.h"
#include "connections/ConnectionManager.h"
#include "settings/SettingsPane.h"
#include "tabs/TabsCoordinator.h"

/// What lives as long as the program. It is there before the window is, and outlives it.
struct Services {
    ConnectionManager connections;
    TabsCoordinator tabs;
    TabFactory tabFactory { tabs, connections };
    DriftChecker drift { [this](const QUuid &id) { return connections.engineOf<DatabaseEngine>(id); } };
    CLIConnectionHandler cliHandler { connections, drift };
    QuitSteps quitSteps;
    /// The settings window shows them in this order.
    QList<SettingsPane> settingsPanes;
    /// Opens it on a pane, and gives the keyboard to the control with this accessible name, if any.
    std::function<void(const QString &pane, const QString &control)> showSettings;
    /// The parent of a feature's own long-lived objects: they go after the window, and before all of the above.
    QObject owner;
};

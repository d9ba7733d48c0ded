#include "app/features/Features.h"
#include "bridge/CLISocketServer.h"
#include "sidebar/SidebarContainerViewController.h"

using namespace std::chrono_literals;

void addBridge(Services &services, MainWindowController &window)
{
    const auto raising = QObject::connect(&services.cliHandler, &CLIConnectionHandler::opened, &window,
                                          &MainWindowController::bringIntoSight);

    QObject::connect(&services.cliHandler, &CLIConnectionHandler::passwordNeeded, &window,
                     [&window](const Connection &connection, const PasswordNeeded &reason, const Asker &brin) {
                         window.bringIntoSight();
                         window.sidebar().askForPassword(connection, reason, brin);
                     });

    auto *server = new CLISocketServer(services.connections, services.cliHandler, services.drift, {}, &services.owner);
    server->start();
    services.quitSteps.add(QuitSteps::Stage::stopServing, "Closing the agents' sessions", 3s, [raising, server] {
        QObject::disconnect(raising);
        return server->stop();
    });
}

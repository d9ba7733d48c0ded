#include "app/features/Features.h"
#include "platform/waiting/Stopping.h"
#include "sidebar/SidebarContainerViewController.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/docker/ManagedContainer.h"
#include "snapshot/views/manager/LocalSnapshotManagerView.h"
#include "ui/Commands.h"

#include <QScopeGuard>

using namespace std::chrono_literals;

/// A deletion that is cut short would leave the data, or a connection to nothing.
static void addDeleting(Services &services)
{
    const auto running = std::make_shared<int>(0);
    services.connections.hooks().deleteManagedSnapshotConnection
        = [&connections = services.connections, running](Connection snapshot) -> QCoro::Task<> {
        ++*running;
        const QScopeGuard end([running] { --*running; });
        co_await deleteManagedSnapshotConnection(snapshot, &connections);
    };
    services.quitSteps.add(QuitSteps::Stage::endWork, "Deleting snapshots", 20s, [running]() -> QCoro::Task<> {
        while (*running > 0)
            co_await asTask(pauseOf(50ms));
    });
}

void addSnapshotManager(Services &services, MainWindowController &window)
{
    ConnectionManager &connections = services.connections;
    connections.hooks().startManagedSnapshotContainer = startManagedSnapshotContainer;
    addDeleting(services);
    services.quitSteps.add(QuitSteps::Stage::release, "Stopping the snapshots' containers", 25s,
                           [&connections] { return stopManagedSnapshotContainers(connections.connections()); });

    const auto showManager = [&connections, &window] {
        auto *manager = new LocalSnapshotManagerView(connections, &window);
        QObject::connect(manager, &LocalSnapshotManagerView::openRequested, &window.sidebar(),
                         &SidebarContainerViewController::connectTo);
        manager->open();
    };
    window.sidebar().switcherActions().buttons.append({ "Snapshots…", "square.stack.3d.up", showManager });
    handleCommand(&window, Command::showSnapshots, showManager);
}

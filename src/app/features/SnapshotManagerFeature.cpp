#include "app/features/Features.h"
#include "sidebar/SidebarContainerViewController.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/docker/ManagedContainer.h"
#include "snapshot/views/manager/LocalSnapshotManagerView.h"

void addSnapshotManager(Services &services, MainWindowController &window)
{
    ConnectionManager &connections = services.connections;
    connections.hooks().startManagedSnapshotContainer = startManagedSnapshotContainer;
    connections.hooks().deleteManagedSnapshotConnection
        = [&connections](Connection snapshot) { return deleteManagedSnapshotConnection(snapshot, &connections); };
    services.quitSteps.add(QuitSteps::Stage::release, "Stopping the snapshots' containers", std::chrono::seconds(25),
                           [&connections] { return stopManagedSnapshotContainers(connections.connections()); });

    const auto showManager = [&connections, &window] {
        auto *manager = new LocalSnapshotManagerView(connections, &window);
        QObject::connect(manager, &LocalSnapshotManagerView::openRequested, &window.sidebar(),
                         &SidebarContainerViewController::connectTo);
        manager->open();
    };
    window.sidebar().switcherActions().buttons.append({ "Snapshots…", "square.stack.3d.up", showManager });
}

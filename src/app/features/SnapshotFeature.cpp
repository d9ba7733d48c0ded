#include "app/features/Features.h"
#include "snapshot/views/bring/LocalSnapshotView.h"
#include "tabcontent/TableTabViewController.h"

#include <QCoroSignal>

using namespace std::chrono_literals;

/// A copy that is cut short has a container or a database to remove.
static QCoro::Task<> endCopying(QWidget *window)
{
    auto *sheet = window->findChild<LocalSnapshotView *>();
    if (!sheet)
        co_return;
    LocalSnapshotViewModel &model = sheet->model();
    model.cancel();
    if (!model.isBusy())
        co_return;
    // It may be waiting for an answer that nobody can give any more.
    for (Sheet *question : window->findChildren<Sheet *>())
        question->reject();
    while (model.isBusy())
        co_await qCoro(&model, &LocalSnapshotViewModel::changed);
}

void addSnapshots(Services &services, MainWindowController &window)
{
    services.tabFactory.whenMade<TableTabViewController>([&](TableTabViewController &tab) {
        tab.setOnBringRowToLocal([&, connectionId = tab.connectionId()](const SnapshotRoot &root) {
            // The tab may be showing while another connection is open; the sheet then asks to reconnect.
            const std::optional<Connection> &active = services.connections.activeConnection();
            const auto source
                = active && active->id == connectionId ? active : services.connections.connection(connectionId);
            if (source)
                (new LocalSnapshotView(services.connections, *source, root, &window))->open();
        });
    });
    services.quitSteps.add(QuitSteps::Stage::endWork, "Cancelling the snapshot", 30s,
                           std::bind_front(endCopying, &window));
}

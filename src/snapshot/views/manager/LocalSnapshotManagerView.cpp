#include "snapshot/views/manager/LocalSnapshotManagerView.h"

#include "connections/ConnectionManager.h"
#include "model/connection/SnapshotSummary.h"
#include "platform/waiting/Await.h"
#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/copy/provisioning/UnfinishedSnapshots.h"
#include "snapshot/views/SheetParts.h"
#include "snapshot/views/manager/InventoryViews.h"
#include "snapshot/views/manager/ManagedSnapshotRow.h"
#include "ui/look/BNThemedView.h"
#include "ui/FocusOrder.h"
#include "ui/Layouts.h"
#include "ui/controls/WrappingLabel.h"
#include "ui/feedback/Spinner.h"
#include "ui/overlays/Alerts.h"

#include <QGroupBox>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QToolButton>

using namespace DesignTokens;

namespace {

constexpr QSize sheetSize(780, 620);

QString deletionText(const Connection &snapshot)
{
    return isDockerSnapshot(snapshot)
        ? "Brindle will permanently remove the snapshot's Docker container and data volume, then delete its saved "
          "connection. Shared Docker images are kept."
        : "Brindle will permanently drop this managed local PostgreSQL database and delete its saved connection.";
}

QWidget *makeSafetyNote()
{
    auto *note = new SymbolNote(
        "lock.shield",
        "Brindle never runs Docker-wide prune commands. Cleanup is limited to verified Local Snapshot containers, "
        "volumes and managed local databases. Shared PostgreSQL/Supabase images are kept as reusable cache.",
        Color::secondaryLabel, Font::caption());
    note->label()->setWordWrap(true);
    return note;
}

}

LocalSnapshotManagerView::LocalSnapshotManagerView(ConnectionManager &connections, QWidget *window)
    : Sheet({}, window),
      m_model(connections),
      m_body(makeLoadingNote())
{
    setFixedSize(sheetSize);
    addHeading();
    content()->addSpacing(Metric::gap); // below the line that comes with the scroll bar
    addBanners();
    content()->addWidget(m_body, 1);
    addButtons();
    connect(&m_model, &LocalSnapshotManagerViewModel::changed, this, &LocalSnapshotManagerView::showModel);
    connect(&m_model, &LocalSnapshotManagerViewModel::deletionFailed, this,
            [this](const Connection &snapshot, const QString &reason) {
                launch(askBefore([this, snapshot] { m_model.forgetSnapshot(snapshot); },
                                 "Could Not Delete Local Snapshot",
                                 errorExcerpt(reason) + "\n\n" + leftBehindText(snapshot), "Remove from List"));
            });
    launch(dropUnfinishedSnapshots(connections.connections()));
    launch(m_model.refresh());
}

void LocalSnapshotManagerView::addHeading()
{
    setWindowTitle("Local Snapshots");
    QToolButton *refresh = makeSymbolButton("arrow.clockwise", "Refresh snapshot resources");
    connect(refresh, &QToolButton::clicked, this, [this] { launch(m_model.refresh()); });
    m_refresh = refresh;
    m_spinner = new Spinner;
    QWidget *heading = makeSheetHeading("square.stack.3d.up", windowTitle(),
                                        "Manage the local databases and Docker resources created by Brindle.");
    heading->layout()->addWidget(m_spinner);
    heading->layout()->addWidget(m_refresh);
    addTitleControl(heading);
}

void LocalSnapshotManagerView::addBanners()
{
    m_dockerWarning = new Callout("exclamationmark.triangle.fill", Color::systemOrange, this);
    m_error = new ErrorCallout(this);
    m_notice = new Callout("checkmark.circle.fill", Color::systemGreen, this);
    for (QWidget *banner : QWidgetList { m_dockerWarning, m_error, m_notice })
        content()->addWidget(banner);
}

void LocalSnapshotManagerView::addButtons()
{
    m_deleteAll = addSideButton("Delete All Snapshots…");
    connect(m_deleteAll, &QPushButton::clicked, this, [this] {
        launch(askBefore([this] { m_model.deleteAllSnapshots(); }, "Delete All Local Snapshots?",
                         "This permanently removes every Brindle-managed Local Snapshot and its stored data. Shared "
                         "Docker images are kept.",
                         "Delete All Snapshots"));
    });
    m_close = addButton("Close");
    connect(m_close, &QPushButton::clicked, this, &QDialog::reject);
    m_close->setFocus();
}

void LocalSnapshotManagerView::reject()
{
    if (!m_model.isBusy())
        Sheet::reject();
}

void LocalSnapshotManagerView::showModel()
{
    // Else the keyboard would pass from the control that began the action to that of another snapshot.
    if (m_model.isBusy() && m_close->isEnabled())
        m_close->setFocus();
    setEnabledKeepingFocus(m_close, !m_model.isBusy());
    const auto &inventory = m_model.inventory();
    if (inventory != m_shownInventory) {
        m_shownInventory = inventory;
        showInventory(*inventory);
    }
    showBanners();
    const bool isIdle = m_model.isIdle();
    for (auto *row : m_body->findChildren<ManagedSnapshotRow *>())
        row->setActivity(isIdle, m_model.busySnapshotID());
    if (m_cleanOrphans)
        m_cleanOrphans->setEnabled(m_model.canCleanOrphans());
    m_spinner->setVisible(inventory && !isIdle && m_model.busySnapshotID().isNull());
    m_refresh->setEnabled(isIdle);
    m_deleteAll->setVisible(inventory && !inventory->snapshots.isEmpty());
    m_deleteAll->setEnabled(isIdle);
    fitToContent();
}

void LocalSnapshotManagerView::showBanners()
{
    const auto inventory = m_model.inventory().value_or(LocalSnapshotResourceInventory());
    if (!inventory.dockerAvailable
        && std::ranges::any_of(inventory.snapshots, isDockerSnapshot, &ManagedLocalSnapshotResource::connection)) {
        m_dockerWarning->setMessage("Docker is unavailable",
                                    "Saved Docker snapshots are still listed, but Brindle cannot inspect, start, stop "
                                    "or clean their resources until Docker is running.");
    } else {
        m_dockerWarning->setMessage("Docker inspection incomplete", inventory.inspectionError);
    }
    // The button that began the action may lie far below its outcome.
    if ((m_model.errorMessage() && m_error->isHidden()) || (m_model.noticeMessage() && m_notice->isHidden()))
        scrollArea()->verticalScrollBar()->setValue(0);
    m_error->setError("Snapshot maintenance failed", m_model.errorMessage());
    m_notice->setMessage("Snapshot maintenance complete", m_model.noticeMessage());
}

void LocalSnapshotManagerView::showInventory(const LocalSnapshotResourceInventory &inventory)
{
    auto *body = new QWidget;
    QVBoxLayout *column = flushColumn(body);
    column->setSpacing(16);
    column->addWidget(makeSummaryStrip(inventory));
    column->addWidget(makeSnapshotsBox(inventory.snapshots));
    if (!inventory.orphanedResources.isEmpty())
        column->addWidget(makeOrphansBox(inventory.orphanedResources));
    column->addWidget(makeSafetyNote());
    column->addStretch();
    // The new one comes before the old one goes, so that the scroll position stays.
    content()->addWidget(body, 1);
    body->show();
    delete std::exchange(m_body, body);
}

QWidget *LocalSnapshotManagerView::makeSnapshotsBox(const QList<ManagedLocalSnapshotResource> &snapshots)
{
    auto *box = new QGroupBox("Managed snapshots");
    auto *rows = new QVBoxLayout(box);
    rows->setSpacing(2);
    for (const ManagedLocalSnapshotResource &snapshot : snapshots) {
        if (rows->count() > 0) {
            auto *divider = new BNThemedView(Color::separator);
            divider->setFixedHeight(1);
            rows->addWidget(divider);
        }
        rows->addWidget(makeSnapshotRow(snapshot));
    }
    if (snapshots.isEmpty())
        rows->addWidget(makeNoSnapshotsNote());
    return box;
}

QWidget *LocalSnapshotManagerView::makeSnapshotRow(const ManagedLocalSnapshotResource &snapshot)
{
    const Connection connection = snapshot.connection;
    auto *row = new ManagedSnapshotRow(snapshot);
    connect(row, &ManagedSnapshotRow::openRequested, this, [this, connection] {
        accept();
        emit openRequested(connection);
    });
    connect(row, &ManagedSnapshotRow::startRequested, this, [this, connection] { m_model.startSnapshot(connection); });
    connect(row, &ManagedSnapshotRow::stopRequested, this, [this, connection] { m_model.stopSnapshot(connection); });
    connect(row, &ManagedSnapshotRow::deleteRequested, this, [this, connection] {
        launch(askBefore([this, connection] { m_model.deleteSnapshot(connection); }, "Delete Local Snapshot?",
                         deletionText(connection), "Delete Snapshot"));
    });
    return row;
}

QWidget *LocalSnapshotManagerView::makeOrphansBox(const QList<OrphanLocalSnapshotResource> &orphans)
{
    m_cleanOrphans = makeSmallButton("Clean Orphans…");
    m_cleanOrphans->setAutoDefault(false);
    connect(m_cleanOrphans, &QPushButton::clicked, this, [this] {
        launch(askBefore([this] { m_model.cleanOrphans(); }, "Clean Orphaned Resources?",
                         "Brindle will remove only Docker containers and volumes whose ownership can be verified as "
                         "Local Snapshot resources. Docker images and resources from other projects are not touched.",
                         "Clean Orphans"));
    });

    auto *box = new QGroupBox("Orphaned Brindle resources");
    auto *rows = new QVBoxLayout(box);
    rows->setSpacing(12);
    rows->addWidget(
        new WrappingLabel("These Docker resources are owned by Brindle but no longer belong to a saved Local Snapshot.",
                          Font::caption(), Color::secondaryLabel));
    for (const OrphanLocalSnapshotResource &orphan : orphans)
        rows->addWidget(makeOrphanRow(orphan));
    rows->addWidget(m_cleanOrphans, 0, Qt::AlignRight);
    return box;
}

QCoro::Task<> LocalSnapshotManagerView::askBefore(std::function<void()> action, QString title, QString explanation,
                                                  QString button)
{
    if (co_await awaitFor(this, confirmDestructive(this, title, explanation, button, alwaysSo)))
        action();
}

#include "snapshot/views/manager/ManagedSnapshotRow.h"

#include "model/connection/SnapshotSummary.h"
#include "snapshot/copy/provisioning/ProvisionedSnapshotDestination.h"
#include "snapshot/views/manager/InventoryViews.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/Badge.h"
#include "ui/feedback/Spinner.h"

#include <QMenu>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

namespace {

using State = LocalSnapshotResourceState;

Badge *makeBadge(State state)
{
    switch (state) {
    case State::running: return new Badge("Running", Color::systemGreen);
    case State::stopped: return new Badge("Stopped", Color::secondaryLabel);
    case State::missing: return new Badge("Missing", Color::systemOrange);
    case State::dockerUnavailable: return new Badge("Docker unavailable", Color::systemOrange);
    case State::ownershipMismatch: return new Badge("Ownership mismatch", Color::systemRed);
    case State::inspectionFailed: return new Badge("Inspection failed", Color::systemOrange);
    case State::localDatabase: break;
    }
    return new Badge("Local DB", Color::secondaryLabel);
}

bool canOpen(State state)
{
    return state == State::running || state == State::stopped || state == State::localDatabase;
}

QString storageText(const ManagedLocalSnapshotResource &snapshot)
{
    const QString place
        = snapshot.image.value_or(isDockerSnapshot(snapshot.connection) ? "Docker" : "Local PostgreSQL");
    return snapshot.diskBytes ? place + " · " + diskSizeText(*snapshot.diskBytes) : place;
}

QLayout *makeTexts(const ManagedLocalSnapshotResource &snapshot)
{
    QHBoxLayout *title = flushRow();
    title->setSpacing(Metric::gap);
    title->addWidget(new ElidedLabel(snapshot.connection.name, Font::bodyMedium()));
    title->addWidget(makeBadge(snapshot.state));
    title->addStretch();

    QVBoxLayout *texts = flushColumn();
    texts->setSpacing(4);
    texts->addLayout(title);
    texts->addWidget(
        new ElidedLabel(summaryOf(*snapshot.connection.managedSnapshot), Font::caption(), Color::secondaryLabel));
    texts->addWidget(new ElidedLabel(storageText(snapshot), Font::caption(), Color::tertiaryLabel));
    return texts;
}

}

ManagedSnapshotRow::ManagedSnapshotRow(const ManagedLocalSnapshotResource &snapshot, QWidget *parent)
    : QWidget(parent),
      m_snapshot(snapshot),
      m_controls(new QWidget),
      m_spinner(new Spinner)
{
    setAccessibleName(snapshot.connection.name);
    addControls();
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, Metric::gap, 0, Metric::gap);
    row->setSpacing(12);
    row->addWidget(
        new SymbolView(isDockerSnapshot(snapshot.connection) ? "shippingbox" : "cylinder", Color::secondaryLabel, 18));
    row->addLayout(makeTexts(snapshot), 1);
    row->addWidget(m_controls);
    row->addWidget(m_spinner);
}

void ManagedSnapshotRow::addControls()
{
    QHBoxLayout *controls = flushRow(m_controls);
    controls->setSpacing(Metric::gap);
    const auto addButton = [this, controls](const QString &title, void (ManagedSnapshotRow::*request)()) {
        QPushButton *button = makeSmallButton(title);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, request);
        controls->addWidget(button);
        return button;
    };
    m_open = addButton("Open", &ManagedSnapshotRow::openRequested);
    if (m_snapshot.state == State::running)
        addButton("Stop", &ManagedSnapshotRow::stopRequested);
    else if (m_snapshot.state == State::stopped)
        addButton("Start", &ManagedSnapshotRow::startRequested);
    m_actions = makeSymbolButton("ellipsis", plainToolTip("Actions for " + m_snapshot.connection.name));
    connect(m_actions, &QAbstractButton::clicked, this, &ManagedSnapshotRow::showMenu);
    controls->addWidget(m_actions);
}

void ManagedSnapshotRow::setActivity(bool isManagerIdle, const QUuid &busySnapshotID)
{
    const bool isBusy = busySnapshotID == m_snapshot.connection.id;
    m_controls->setHidden(isBusy);
    m_spinner->setVisible(isBusy);
    m_open->setEnabled(isManagerIdle && canOpen(m_snapshot.state));
    m_actions->setEnabled(isManagerIdle);
}

void ManagedSnapshotRow::showMenu()
{
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (m_snapshot.state == State::missing)
        menu->addAction("The managed backend no longer exists.")->setEnabled(false);
    menu->addAction(symbol("trash", Color::systemRed), "Delete Snapshot…", this, &ManagedSnapshotRow::deleteRequested);
    menu->popup(m_actions->mapToGlobal(m_actions->rect().bottomLeft()));
}

#include "sidebar/SidebarContainerViewController.h"

#include "cloud/CloudAccountStore.h"
#include "connections/ConnectionManager.h"
#include "platform/waiting/Await.h"
#include "sidebar/CloudSection.h"
#include "sidebar/ConnectionActions.h"
#include "sidebar/ReconnectOffer.h"
#include "sidebar/SidebarViewController.h"
#include "sidebar/switcher/ConnectionSwitcherView.h"
#include "ui/Layouts.h"

#include <QVBoxLayout>

using namespace DesignTokens;

SidebarContainerViewController::SidebarContainerViewController(ConnectionManager &manager, QWidget *parent)
    : BNThemedView(Color::sidebarBackground, {}, parent),
      m_manager(manager),
      m_actions(new ConnectionActions(manager, this)),
      m_switcher(new ConnectionSwitcherView),
      m_reconnectOffer(new ReconnectOffer(manager)),
      m_schemaPanel(new SidebarViewController(manager))
{
    layOutPanes();
    connectSwitcher();
    connect(m_reconnectOffer, &ReconnectOffer::accepted, this, [this](const Connection &connection) {
        launch(m_actions->connectTo(connection, !m_manager.engineOf<DatabaseEngine>(connection.id)));
    });
    notifications().observe(brindleConnected, this, [this] { expandSchemaPanel(); });
    notifications().observe(brindleAddConnectionRequested, this, [this] { m_actions->presentEditor({}); });
    notifications().observe(brindleExploreDemoRequested, this, [this] { launch(m_actions->exploreDemo()); });
}

void SidebarContainerViewController::layOutPanes()
{
    auto *switcherRow = new QHBoxLayout;
    switcherRow->setContentsMargins(Metric::gap, Metric::gap, Metric::gap, 4);
    switcherRow->addWidget(m_switcher);
    auto *layout = flushColumn(this);
    layout->addLayout(switcherRow);
    layout->addWidget(m_reconnectOffer);
    layout->addWidget(m_schemaPanel, 1);
    layout->addStretch();

    m_schemaPanelHeight.setDuration(200);
    m_schemaPanelHeight.setEasingCurve(QEasingCurve::InOutQuad);
    connect(&m_schemaPanelHeight, &QVariantAnimation::valueChanged, this,
            [this](const QVariant &height) { m_schemaPanel->setMaximumHeight(height.toInt()); });
    connect(&m_schemaPanelHeight, &QVariantAnimation::finished, this, [this] {
        m_schemaPanel->setHidden(m_isSchemaPanelCollapsed);
        m_schemaPanel->setMaximumHeight(QWIDGETSIZE_MAX);
    });
}

void SidebarContainerViewController::connectSwitcher()
{
    connect(m_switcher, &ConnectionSwitcherView::connectionSelected, this, &SidebarContainerViewController::connectTo);
    connect(m_switcher, &ConnectionSwitcherView::addRequested, this, [this] { m_actions->presentEditor({}); });
    connect(m_switcher, &ConnectionSwitcherView::editRequested, m_actions, &ConnectionActions::presentEditor);
    connect(m_switcher, &ConnectionSwitcherView::deleteRequested, this,
            [this](const Connection &connection) { launch(m_actions->confirmAndDelete(connection)); });
    connect(m_switcher, &ConnectionSwitcherView::stopRequested, &m_manager, &ConnectionManager::stopConnecting);
    for (const auto changed : { &ConnectionManager::isConnectingChanged, &ConnectionManager::activeSessionChanged,
                                &ConnectionManager::sessionReachChanged })
        connect(&m_manager, changed, this, &SidebarContainerViewController::updateSwitcher);
    notifications().observe(brindleConnectionsChanged, this, [this] { updateSwitcher(); });
    updateSwitcher();
}

void SidebarContainerViewController::updateSwitcher()
{
    m_switcher->setState({ m_manager.connections(), m_manager.activeConnection(), m_manager.pendingConnection(),
                           m_manager.isSessionLost(), m_manager.unreadableFileName() });
}

void SidebarContainerViewController::connectTo(const Connection &connection)
{
    launch(m_actions->connectTo(connection));
}

void SidebarContainerViewController::askForPassword(const Connection &connection, const PasswordNeeded &reason,
                                                    const Asker &asker)
{
    m_actions->askForPassword(connection, reason, asker);
}

void SidebarContainerViewController::setSection(const SidebarSection &section) { m_schemaPanel->setSection(section); }

SwitcherActions &SidebarContainerViewController::switcherActions() { return m_switcher->addedActions(); }

void SidebarContainerViewController::showCloudAccounts(CloudAccountStore &store, CloudActions &cloudActions)
{
    const auto showSection = [this, &store, &cloudActions] { setSection(cloudSection(store, cloudActions)); };
    connect(&store, &CloudAccountStore::changed, this, showSection);
    showSection();
    m_actions->offerCloudAccounts(store);
}

void SidebarContainerViewController::showConnectionSwitcher() { m_switcher->showList(); }

void SidebarContainerViewController::focusSchemaTree() { m_schemaPanel->focusSchemaTree(); }

void SidebarContainerViewController::offerToReconnect(const QUuid &connectionId)
{
    m_reconnectOffer->offer(connectionId);
}

void SidebarContainerViewController::setSchemaPanelCollapsed(bool isCollapsed)
{
    if (std::exchange(m_isSchemaPanelCollapsed, isCollapsed) == isCollapsed)
        return;
    const int currentHeight = m_schemaPanel->isHidden() ? 0 : m_schemaPanel->height();
    m_schemaPanelHeight.stop();
    m_schemaPanelHeight.setStartValue(currentHeight);
    m_schemaPanelHeight.setEndValue(isCollapsed ? 0 : height());
    m_schemaPanel->setMaximumHeight(currentHeight);
    m_schemaPanel->show();
    m_schemaPanelHeight.start();
}

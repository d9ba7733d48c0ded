#pragma once

#include "model/connection/Connection.h"
#include "sidebar/SidebarSection.h"
#include "sidebar/switcher/SwitcherActions.h"
#include "ui/look/BNThemedView.h"

#include <QVariantAnimation>

class CloudAccountStore;
class CloudActions;
class ConnectionActions;
class ConnectionManager;
class ConnectionSwitcherView;
class PasswordNeeded;
class ReconnectOffer;
class SidebarViewController;
struct Asker;

/// The left side of the window: the connection switcher above the schema. It answers `brindleAddConnectionRequested`
/// and `brindleExploreDemoRequested`, and asks for tabs by notification.
class SidebarContainerViewController final : public BNThemedView {
    Q_OBJECT
public:
    /// The manager must outlive the sidebar.
    explicit SidebarContainerViewController(ConnectionManager &manager, QWidget *parent = nullptr);

    /// As if the user had chosen it in the switcher: a failure is shown, and leaves the active session as it is.
    void connectTo(const Connection &connection);
    /// For a connect to it that others have asked for.
    void askForPassword(const Connection &connection, const PasswordNeeded &reason, const Asker &asker);
    /// Opens the list of saved connections. The sidebar must be on screen.
    void showConnectionSwitcher();
    void focusSchemaTree();
    /// For the connection whose tabs have been restored.
    void offerToReconnect(const QUuid &connectionId);

    /// Adds the section, or replaces the one with its title.
    void setSection(const SidebarSection &section);
    SwitcherActions &switcherActions();
    /// Lists the accounts above the schema, and offers their projects in the editor of a new connection.
    void showCloudAccounts(CloudAccountStore &store, CloudActions &cloudActions);

    void collapseSchemaPanel() { setSchemaPanelCollapsed(true); }
    void expandSchemaPanel() { setSchemaPanelCollapsed(false); }

private:
    void layOutPanes();
    void connectSwitcher();
    void updateSwitcher();
    void setSchemaPanelCollapsed(bool isCollapsed);

    ConnectionManager &m_manager;
    ConnectionActions *m_actions;
    ConnectionSwitcherView *m_switcher;
    ReconnectOffer *m_reconnectOffer;
    SidebarViewController *m_schemaPanel;
    QVariantAnimation m_schemaPanelHeight;
    bool m_isSchemaPanelCollapsed = false;
};

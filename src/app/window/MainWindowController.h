#pragma once

#include <QCoroTask>
#include <QWidget>

class ConnectionManager;
class ContentRootViewController;
class SidebarContainerViewController;
class TabsCoordinator;

/// The one window: menus, toolbar, sidebar and tabs. It is the last to be asked for a command.
class MainWindowController final : public QWidget {
    Q_OBJECT
public:
    /// Both outlive the window.
    MainWindowController(ConnectionManager &connections, TabsCoordinator &tabs);

    void showConnectionSwitcher();
    /// Asks about every tab with uncommitted work.
    QCoro::Task<bool> confirmQuit();

protected:
    void hideEvent(QHideEvent *event) override;

private:
    void placeOnScreen();

    SidebarContainerViewController *m_sidebar;
    ContentRootViewController *m_content;
};

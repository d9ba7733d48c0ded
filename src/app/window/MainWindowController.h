#pragma once

#include <QCoroTask>
#include <QWidget>

class ConnectionManager;
class ContentRootViewController;
class MainSplitViewController;
class SidePane;
class SidebarContainerViewController;
class TabContentContainer;
class TabViewController;
struct Services;

/// The one window: menus, toolbar, sidebar and tabs. It is the last to be asked for a command, so a feature's own
/// commands are answered here: `handleCommand(&window, …)`. The program runs on when it is closed.
class MainWindowController final : public QWidget {
    Q_OBJECT
public:
    explicit MainWindowController(Services &services);

    /// Shows it, and raises it above other programs' windows.
    void bringForward();
    /// For what has happened without the user's doing: the keyboard stays where it is, in every program.
    void bringIntoSight();

    SidebarContainerViewController &sidebar() const { return *m_sidebar; }
    TabContentContainer &tabContents() const;
    /// Null while there is no tab.
    TabViewController *visibleTab() const;
    /// Below the tabs.
    SidePane &drawer() const;
    SidePane &rightColumn() const;

protected:
    void closeEvent(QCloseEvent *event) override;
    bool focusNextPrevChild(bool next) override;
    void keyPressEvent(QKeyEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    QCoro::Task<> endSessionAndClose();
    void placeOnScreen();

    ConnectionManager &m_connections;
    SidebarContainerViewController *m_sidebar;
    ContentRootViewController *m_content;
    MainSplitViewController *m_split;
};

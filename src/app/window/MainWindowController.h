#pragma once

#include <QCoroTask>
#include <QWidget>

class ConnectionManager;
class ContentRootViewController;
class TabsCoordinator;

/// The one window: menus, toolbar, sidebar and tabs. It is the last to be asked for a command.
class MainWindowController final : public QWidget {
    Q_OBJECT
public:
    /// Both outlive the window.
    MainWindowController(ConnectionManager &connections, TabsCoordinator &tabs);

    /// Asks about every tab with uncommitted work.
    QCoro::Task<bool> confirmQuit();

protected:
    void hideEvent(QHideEvent *event) override;

private:
    void placeOnScreen();

    ContentRootViewController *m_content;
};

#pragma once

#include "app/Services.h"
#include "app/window/MainWindowController.h"
#include "engines/sql/relay/LoginRelay.h"
#include "terminal/TerminalCoordinator.h"

#include <QPointer>

class TerminalPane;

/// Opens terminals, and moves them between the tabs and the drawer.
class WindowTerminals final : public QObject {
public:
    WindowTerminals(Services &services, MainWindowController &window, TerminalCoordinator &coordinator);

    /// A plain shell when there is no such connection.
    QCoro::Task<> openTerminal(std::optional<QUuid> connectionID);
    QCoro::Task<> runPreset(CliPreset preset, QUuid sessionID);
    void toggleDrawer();
    void moveToDrawer(const QUuid &sessionID);
    std::optional<QUuid> activeTerminalSessionID() const;
    void rememberDrawerHeight();

private:
    QCoro::Task<TerminalLogin> logInTo(Connection connection);
    void leadThroughRelay(TerminalLogin &login);
    Connection forNewTerminal(const Connection &connection) const;
    QCoro::Task<std::optional<QUuid>> chooseTerminalFor(CliPreset preset, QUuid sessionID);
    QCoro::Task<bool> mayTypeInto(QUuid sessionID, CliPreset preset);
    TerminalPane *drawerContent();
    void showDrawer();

    Services &m_services;
    MainWindowController &m_window;
    TerminalCoordinator &m_coordinator;
    std::map<std::tuple<DatabaseType, SSLMode, QString, qint64>, std::unique_ptr<LoginRelay>> m_relays;
    SidePane &m_drawer = m_window.drawer();
    TerminalPane *m_drawerContent = nullptr;
    QPointer<QWidget> m_focusBeforeDrawer;
};

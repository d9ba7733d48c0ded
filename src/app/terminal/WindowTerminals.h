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
    ~WindowTerminals() override { m_stop.request_stop(); }

    /// A plain shell when there is no such connection.
    QCoro::Task<> openTerminal(std::optional<QUuid> connectionID);
    /// Opens one whose program is the client, for the connection of the given terminal.
    void connectVia(CliPreset client, const QUuid &sessionID);
    void toggleDrawer();
    void moveToDrawer(const QUuid &sessionID);
    std::optional<QUuid> activeTerminalSessionID() const;
    void rememberDrawerHeight();

private:
    QCoro::Task<TerminalLogin> logInTo(Connection connection);
    QCoro::Task<TerminalLogin> logInClientTo(Connection connection);
    std::shared_ptr<const quint16> tunnelPort(const Connection &connection) const;
    quint16 relayPort(const Connection &connection);
    Connection forNewTerminal(const Connection &connection) const;
    TerminalPane *drawerContent();
    void showDrawer();
    void closeEndedProgram();

    Services &m_services;
    MainWindowController &m_window;
    TerminalCoordinator &m_coordinator;
    /// Each stays for good, since a terminal may use it at any time, and another user of this machine could take its port.
    QList<std::pair<Connection, std::shared_ptr<LoginRelay>>> m_relays;
    /// Terminals whose client was started for the connection that the window had.
    QSet<QUuid> m_windowsClients;
    SidePane &m_drawer = m_window.drawer();
    TerminalPane *m_drawerContent = nullptr;
    QPointer<QWidget> m_focusBeforeDrawer;
    std::stop_source m_stop;
};

#pragma once

#include "tabcontent/frame/TabViewController.h"

class TerminalCoordinator;
class TerminalPane;

/// A terminal as a tab. Closing the tab ends the session, unless that has moved to the drawer.
class TerminalTabViewController final : public TabViewController {
public:
    TerminalTabViewController(const TabModel &tab, TabsCoordinator &tabs, TerminalCoordinator &coordinator);

    bool outlivesConnectionSwitch() const override { return true; }
    void didClose() override;

private:
    TerminalCoordinator &m_coordinator;
    TerminalPane *m_pane;
};

#pragma once

class TabsCoordinator;

/// Steps through the tabs of the active connection, round and round.
class TabRouter {
public:
    explicit TabRouter(TabsCoordinator &tabs) : m_tabs(tabs) { }

    void selectNextTab() { step(1); }
    void selectPreviousTab() { step(-1); }

private:
    void step(int distance);

    TabsCoordinator &m_tabs;
};

#include "tabs/TabRouter.h"

#include "tabs/TabsCoordinator.h"

void TabRouter::step(int distance)
{
    const TabModel *active = m_tabs.activeTab();
    if (!active)
        return;
    const TabSet &set = *m_tabs.activeTabSet();
    const qsizetype count = set.tabs.size();
    m_tabs.activateTabAtIndex((*set.indexOf(active->id) + distance + count) % count);
}

#include "tabs/TabRegistry.h"

const TabSet *TabRegistry::tabSet(QUuid connectionId) const
{
    const auto found = sets.find(connectionId);
    return found == sets.end() ? nullptr : &*found;
}

const TabSet *TabRegistry::activeSet() const { return activeConnectionId ? tabSet(*activeConnectionId) : nullptr; }

const TabModel *TabRegistry::tab(QUuid tabId) const
{
    for (const TabSet &set : sets) {
        if (const TabModel *found = set.tab(tabId))
            return found;
    }
    return nullptr;
}

void TabRegistry::activate(QUuid connectionId)
{
    if (!sets.contains(connectionId))
        sets.insert(connectionId, TabSet { .connectionId = connectionId });
    activeConnectionId = connectionId;
}

void TabRegistry::removeSet(QUuid connectionId)
{
    sets.remove(connectionId);
    if (activeConnectionId == connectionId)
        activeConnectionId.reset();
}

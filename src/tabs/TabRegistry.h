#pragma once

#include "tabs/TabSet.h"

#include <QMap>

/// The tabs of all connections. Copying is cheap, and a copy may go to another thread.
struct TabRegistry {
    QMap<QUuid, TabSet> sets;
    /// Whose tabs the window shows. A restored registry may name a connection that has no set.
    std::optional<QUuid> activeConnectionId;

    // Null when there is none. The pointers hold until the registry changes.
    const TabSet *tabSet(QUuid connectionId) const;
    const TabSet *activeSet() const;
    /// In whichever set it lies.
    const TabModel *tab(QUuid tabId) const;

    /// Gives the connection an empty set when it has none.
    void activate(QUuid connectionId);
    void removeSet(QUuid connectionId);

    bool operator==(const TabRegistry &) const = default;
};

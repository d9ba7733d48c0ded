#pragma once

#include "tabs/TabRegistry.h"

/// The connections of the tabs that hold a query which is kept nowhere else, as nobody has run it; one for each tab.
QList<QUuid> connectionsOfUnrunQueries(const TabRegistry &registry);

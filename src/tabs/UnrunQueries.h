#pragma once

#include "tabs/TabRegistry.h"

#include <QMultiMap>

/// What is kept nowhere else, as nobody has run it: the texts of such tabs by their connections.
QMultiMap<QUuid, QString> unrunQueries(const TabRegistry &registry);

#pragma once

#include <QHostAddress>

/// For a host as it stands in an address, in lower case.
inline bool isOnThisMachine(const QString &host) { return host == "localhost" || QHostAddress(host).isLoopback(); }

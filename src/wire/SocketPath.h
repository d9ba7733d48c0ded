#pragma once

#include <QString>
#include <optional>
#include <sys/un.h>

/// Where the running Brindle listens. Each client sends one line of JSON there and is answered with one.
QString socketPath();

/// Nothing when the path is too long for a socket.
std::optional<sockaddr_un> socketAddress(const QString &path);

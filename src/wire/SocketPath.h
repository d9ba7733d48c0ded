#pragma once

#include <QString>
#include <sys/un.h>

/// Where the running Brindle listens. Each client sends one line of JSON there and is answered with one.
QString socketPath();

/// Throws Error when the path is too long for a socket.
sockaddr_un socketAddress(const QString &path);

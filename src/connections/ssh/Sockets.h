#pragma once

// The sockets of a tunnel. None of them blocks, and none is inherited by a child process.

#include "platform/sockets/SocketWaiter.h"

#include <QString>

/// Throws SSHTunnelError.
FileDescriptor connectSocket(const QString &host, quint16 port, std::chrono::milliseconds limit,
                             const SocketWaiter &waiter);

/// Listens on 127.0.0.1, at a port that the system picks. Throws SSHTunnelError.
FileDescriptor bindListener();
quint16 boundPort(const FileDescriptor &listener);
/// Not open when nobody waits.
FileDescriptor acceptClient(const FileDescriptor &listener);

/// Whether the socket call that just failed only has to be made again later.
bool socketWouldBlock();

#pragma once

// The sockets of a tunnel. None of them blocks, and none is inherited by a child process.

#include "platform/FileDescriptor.h"

#include <QString>
#include <chrono>
#include <functional>
#include <poll.h>
#include <stop_token>
#include <vector>

/// Lets a thread sleep until a socket is ready or a stop is asked for.
class SocketWaiter {
public:
    static constexpr std::chrono::milliseconds noLimit { -1 };

    explicit SocketWaiter(std::stop_token stop);

    bool isStopped() const { return m_stop.stop_requested(); }

    /// Fills in each `revents`.
    void wait(std::vector<pollfd> &sockets, std::chrono::milliseconds limit) const;
    /// False when the limit or a stop came first.
    bool waitFor(pollfd socket, std::chrono::milliseconds limit = noLimit) const;

private:
    std::stop_token m_stop;
    FileDescriptor m_wakeUp;
    std::stop_callback<std::function<void()>> m_onStop;
};

/// Tries each of the host's addresses in turn, for an equal share of the limit. Throws SSHTunnelError.
FileDescriptor connectSocket(const QString &host, quint16 port, std::chrono::milliseconds limit,
                             const SocketWaiter &waiter);

/// Listens on 127.0.0.1, at a port that the system picks. Throws SSHTunnelError.
FileDescriptor bindListener();
quint16 boundPort(const FileDescriptor &listener);
/// Not open when nobody waits.
FileDescriptor acceptClient(const FileDescriptor &listener);

/// Whether the socket call that just failed only has to be made again later.
bool socketWouldBlock();

#pragma once

#include "platform/files/FileDescriptor.h"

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

    const std::stop_token &stopToken() const { return m_stop; }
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

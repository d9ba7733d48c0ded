#include "platform/sockets/SocketWaiter.h"

#include "platform/Error.h"

#include <cerrno>
#include <sys/eventfd.h>

SocketWaiter::SocketWaiter(std::stop_token stop)
    : m_stop(std::move(stop)),
      m_wakeUp(eventfd(0, EFD_CLOEXEC)),
      m_onStop(m_stop, [this] { eventfd_write(m_wakeUp.get(), 1); })
{
    if (!m_wakeUp)
        throw Error("Socket creation failed: " + qt_error_string());
}

void SocketWaiter::wait(std::vector<pollfd> &sockets, std::chrono::milliseconds limit) const
{
    sockets.push_back({ m_wakeUp.get(), POLLIN });
    const int milliseconds = int(std::min<qint64>(limit.count(), std::numeric_limits<int>::max()));
    while (poll(sockets.data(), sockets.size(), milliseconds) < 0 && errno == EINTR) { }
    sockets.pop_back();
}

bool SocketWaiter::waitFor(pollfd socket, std::chrono::milliseconds limit) const
{
    std::vector sockets { socket };
    wait(sockets, limit);
    return sockets.front().revents != 0 && !isStopped();
}

#include "platform/sockets/ServerLine.h"

#include <chrono>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

void ServerLine::follow(int socket)
{
    FileDescriptor hold(fcntl(socket, F_DUPFD_CLOEXEC, 0));
    const std::lock_guard lock(m_mutex);
    m_socket = std::move(hold);
}

bool ServerLine::isSilent() const
{
    const std::lock_guard lock(m_mutex);
    tcp_info line {};
    socklen_t size = sizeof line;
    if (!m_socket || getsockopt(m_socket.get(), IPPROTO_TCP, TCP_INFO, &line, &size) != 0)
        return false;
    // The system sends it again and again, each time after twice the pause of before.
    const std::chrono::microseconds nextPause(line.tcpi_rto), firstPause(line.tcpi_rto >> line.tcpi_backoff);
    const bool isIdleLineUnanswered = line.tcpi_probes > 1;
    return nextPause - firstPause >= std::chrono::seconds(5) || isIdleLineUnanswered;
}

void ServerLine::cut() const
{
    const std::lock_guard lock(m_mutex);
    shutdown(m_socket.get(), SHUT_RDWR);
}

#include "connections/ssh/Sockets.h"

#include "connections/ssh/SSHTunnelError.h"

#include <cerrno>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

namespace {

constexpr int socketFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

void setTCPOption(const FileDescriptor &socket, int option, int value)
{
    setsockopt(socket.get(), IPPROTO_TCP, option, &value, sizeof value);
}

bool connectTo(const FileDescriptor &socket, const addrinfo &address, std::chrono::milliseconds limit,
               const SocketWaiter &waiter)
{
    if (connect(socket.get(), address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS)
        return false;
    int failure = 0;
    socklen_t size = sizeof failure;
    return waiter.waitFor({ socket.get(), POLLOUT }, limit)
        && getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &failure, &size) == 0 && failure == 0;
}

}

SocketWaiter::SocketWaiter(std::stop_token stop)
    : m_stop(std::move(stop)),
      m_wakeUp(eventfd(0, EFD_CLOEXEC)),
      m_onStop(m_stop, [this] { eventfd_write(m_wakeUp.get(), 1); })
{
    if (!m_wakeUp)
        throw SSHTunnelError::connectionFailed("Socket creation failed");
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

FileDescriptor connectSocket(const QString &host, quint16 port, std::chrono::milliseconds limit,
                             const SocketWaiter &waiter)
{
    const addrinfo hints { .ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM };
    addrinfo *found = nullptr;
    if (getaddrinfo(host.toUtf8(), QByteArray::number(port), &hints, &found) != 0)
        throw SSHTunnelError::connectionFailed("Cannot resolve " + host + ':' + QString::number(port));
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);

    QList<const addrinfo *> addresses;
    for (const addrinfo *address = found; address; address = address->ai_next)
        addresses.append(address);
    for (const addrinfo *address : addresses) {
        FileDescriptor candidate(socket(address->ai_family, address->ai_socktype | socketFlags, address->ai_protocol));
        if (waiter.isStopped() || !connectTo(candidate, *address, limit / addresses.size(), waiter))
            continue;
        setTCPOption(candidate, TCP_NODELAY, 1);
        // By itself the system would repeat an unacknowledged keep-alive for a quarter of an hour.
        constexpr int unacknowledgedMilliseconds = 90'000;
        setTCPOption(candidate, TCP_USER_TIMEOUT, unacknowledgedMilliseconds);
        return candidate;
    }
    throw SSHTunnelError::tcpConnectFailed(host, port);
}

FileDescriptor bindListener()
{
    FileDescriptor listener(socket(AF_INET, SOCK_STREAM | socketFlags, 0));
    if (!listener)
        throw SSHTunnelError::connectionFailed("Cannot create listen socket");
    const sockaddr_in address { .sin_family = AF_INET, .sin_port = 0, .sin_addr = { htonl(INADDR_LOOPBACK) } };
    if (bind(listener.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0
        || listen(listener.get(), SOMAXCONN) != 0)
        throw SSHTunnelError::connectionFailed("Cannot bind listen socket on localhost");
    return listener;
}

quint16 boundPort(const FileDescriptor &listener)
{
    sockaddr_in address {};
    socklen_t size = sizeof address;
    getsockname(listener.get(), reinterpret_cast<sockaddr *>(&address), &size);
    return ntohs(address.sin_port);
}

FileDescriptor acceptClient(const FileDescriptor &listener)
{
    FileDescriptor client(accept4(listener.get(), nullptr, nullptr, socketFlags));
    if (client)
        setTCPOption(client, TCP_NODELAY, 1);
    return client;
}

bool socketWouldBlock() { return errno == EAGAIN || errno == EINTR; }

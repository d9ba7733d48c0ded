#include "connections/ssh/Sockets.h"

#include "connections/ssh/SSHTunnelError.h"
#include "platform/sockets/Dialling.h"

#include <cerrno>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace {

constexpr int socketFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

void setTCPOption(const FileDescriptor &socket, int option, int value)
{
    setsockopt(socket.get(), IPPROTO_TCP, option, &value, sizeof value);
}

QStringList addressesOf(const QString &host, quint16 port, QDeadlineTimer deadline, const SocketWaiter &waiter)
try {
    return lookUpHost(host, deadline, waiter.stopToken());
} catch (const DialError &) {
    throw SSHTunnelError::connectionFailed("Cannot resolve " + host + ':' + QString::number(port));
}

}

FileDescriptor connectSocket(const QString &host, quint16 port, std::chrono::milliseconds limit,
                             const SocketWaiter &waiter)
try {
    const QDeadlineTimer deadline(limit);
    FileDescriptor socket = dial(addressesOf(host, port, deadline, waiter), port, deadline, waiter).socket;
    setTCPOption(socket, TCP_NODELAY, 1);
    // By itself the system would repeat an unacknowledged keep-alive for a quarter of an hour.
    constexpr int unacknowledgedMilliseconds = 90'000;
    setTCPOption(socket, TCP_USER_TIMEOUT, unacknowledgedMilliseconds);
    return socket;
} catch (const DialError &) {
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

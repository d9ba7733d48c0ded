#include "wire/SocketCall.h"

#include "wire/SocketPath.h"

#include <QDeadlineTimer>
#include <poll.h>
#include <sys/socket.h>

std::optional<SocketCall> SocketCall::connect()
{
    const sockaddr_un address = socketAddress(socketPath());
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket)
        return std::nullopt;

    // Blocking, because a socket that does not block fails while others wait to be accepted. The limit holds for
    // connecting and sending, and is met only by a Brindle that hangs.
    const timeval limit { .tv_sec = 10 };
    setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    while (::connect(socket.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0) {
        if (errno != EINTR)
            return std::nullopt;
    }
    return SocketCall(std::move(socket));
}

void SocketCall::sendBytes(QByteArrayView bytes)
{
    while (!bytes.isEmpty()) {
        const ssize_t sent = ::send(descriptor(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent >= 0)
            bytes = bytes.sliced(sent);
        else if (errno != EINTR)
            return;
    }
}

void SocketCall::waitForReply(std::chrono::milliseconds limit)
{
    const QDeadlineTimer deadline(limit);
    while (!receive() && !deadline.hasExpired()) {
        pollfd watched { descriptor(), POLLIN };
        poll(&watched, 1, int(deadline.remainingTime()));
    }
}

bool SocketCall::receive()
{
    char buffer[65536];
    while (!m_received.endsWith('\n')) {
        const ssize_t count = recv(descriptor(), buffer, sizeof buffer, MSG_DONTWAIT);
        if (count <= 0)
            return count == 0 || (errno != EAGAIN && errno != EINTR);
        m_received.append(buffer, count);
    }
    return true;
}

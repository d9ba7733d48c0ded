/*
 * Wraps one blocking socket, whose system calls are repeated until all bytes are through, the
 * other side has closed or an error is thrown.
 */
#include "support/LoopbackClient.h"

#include "platform/Error.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

LoopbackClient::LoopbackClient(quint16 port) : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    const timeval limit { .tv_sec = 60 };
    const int on = 1;
    // After 60 seconds without progress the blocked call fails, and `send` or `receive` turns that
    // into an exception.
    setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(m_socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    const sockaddr_in address { AF_INET, htons(port), { htonl(INADDR_LOOPBACK) } };
    if (connect(m_socket, reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0) {
        // The destructor does not run when the constructor throws, so the socket is closed here.
        close(m_socket);
        throw Error("Nothing listens");
    }
}

LoopbackClient::~LoopbackClient() { close(m_socket); }

void LoopbackClient::send(QByteArrayView bytes) const
{
    while (!bytes.isEmpty()) {
        // Without `MSG_NOSIGNAL`, writing to a closed connection would end the test program with
        // SIGPIPE instead of giving an error.
        const ssize_t sent = ::send(m_socket, bytes.data(), size_t(bytes.size()), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR)
            throw Error("Sending failed: " + qt_error_string());
        // An interrupted call returns -1, which counts as 0 bytes here, so the same bytes are
        // tried again.
        bytes = bytes.sliced(std::max<ssize_t>(sent, 0));
    }
}

void LoopbackClient::endSending() const { shutdown(m_socket, SHUT_WR); }

QByteArray LoopbackClient::receive(qsizetype count) const
{
    QByteArray bytes(count, Qt::Uninitialized);
    qsizetype filled = 0;
    while (filled < count) {
        const ssize_t received = recv(m_socket, bytes.data() + filled, size_t(count - filled), 0);
        // A reset counts as closing: what has arrived until then is returned, cut to its real
        // length.
        if (received > 0)
            filled += received;
        else if (received == 0 || errno == ECONNRESET)
            break;
        else if (errno != EINTR)
            throw Error("Receiving failed: " + qt_error_string());
    }
    bytes.truncate(filled);
    return bytes;
}

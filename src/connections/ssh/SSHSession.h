#pragma once

#include "connections/ssh/hostkeys/HostKey.h"
#include "connections/ssh/SSHTunnelError.h"
#include "connections/ssh/Sockets.h"

#include <QStringList>
#include <libssh2.h>

/// A libssh2 session over its socket, for one thread.
///
/// What libssh2 sends is queued here and so never blocks. Otherwise a half-sent packet would hold up every channel
/// until the very call that began it is repeated, and for a keep-alive it cannot be repeated.
class SSHSession {
public:
    SSHSession(FileDescriptor socket, const SocketWaiter &waiter);
    ~SSHSession();

    LIBSSH2_SESSION *handle() const { return m_handle; }

    /// Asks for a host key of one of `knownKeyTypes` if the server has one, and gives the key that it proved to own.
    HostKey handshake(const QStringList &knownKeyTypes);

    /// Repeats a libssh2 call until it has its result. Throws UserCancelled on a stop.
    int complete(const std::function<int()> &call);

    /// What to wait for. Incoming bytes only count while there is a call that takes them in.
    pollfd readiness(bool isReading) const;
    /// Sends as much of the queue as the socket takes.
    void flush();
    bool hasRoomToSend() const;
    /// Grows with every byte that goes over the socket, either way.
    quint64 traffic() const { return m_traffic; }
    /// The socket was closed or has failed.
    bool isLost() const { return m_isLost; }

private:
    void preferHostKeyTypes(const QStringList &types);
    ssize_t send(int socket, const char *bytes, size_t size);
    ssize_t receive(int socket, char *bytes, size_t size);

    FileDescriptor m_socket;
    const SocketWaiter &m_waiter;
    LIBSSH2_SESSION *m_handle = nullptr;
    QByteArray m_unsent;
    quint64 m_traffic = 0;
    bool m_isGreeted = false;
    bool m_isLost = false;
};

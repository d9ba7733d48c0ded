#include "connections/ssh/SSHSession.h"

#include "platform/Log.h"

#include <cerrno>
#include <sys/socket.h>

namespace {

QString keyTypeName(int type)
{
    switch (type) {
    case LIBSSH2_HOSTKEY_TYPE_RSA: return "ssh-rsa";
    case LIBSSH2_HOSTKEY_TYPE_DSS: return "ssh-dss";
    case LIBSSH2_HOSTKEY_TYPE_ECDSA_256: return "ecdsa-sha2-nistp256";
    case LIBSSH2_HOSTKEY_TYPE_ECDSA_384: return "ecdsa-sha2-nistp384";
    case LIBSSH2_HOSTKEY_TYPE_ECDSA_521: return "ecdsa-sha2-nistp521";
    case LIBSSH2_HOSTKEY_TYPE_ED25519: return "ssh-ed25519";
    default: return "unknown";
    }
}

/// An RSA key signs in three ways; every other type is the name of its one algorithm.
QStringList signatureAlgorithms(const QStringList &keyTypes)
{
    QStringList algorithms;
    for (const QString &type : keyTypes) {
        if (type == "ssh-rsa")
            algorithms << "rsa-sha2-512" << "rsa-sha2-256";
        algorithms << type;
    }
    return algorithms;
}

}

SSHSession::SSHSession(FileDescriptor socket, const SocketWaiter &waiter)
    : m_socket(std::move(socket)),
      m_waiter(waiter)
{
    static const bool isLibraryReady = libssh2_init(0) == 0;
    if (isLibraryReady)
        m_handle = libssh2_session_init_ex(nullptr, nullptr, nullptr, this);
    if (!m_handle)
        throw SSHTunnelError::connectionFailed("Failed to create SSH session");

    const auto onSend = +[](libssh2_socket_t to, const void *bytes, size_t size, int, void **session) {
        return static_cast<SSHSession *>(*session)->send(to, static_cast<const char *>(bytes), size);
    };
    const auto onReceive = +[](libssh2_socket_t from, void *bytes, size_t size, int, void **session) {
        return static_cast<SSHSession *>(*session)->receive(from, static_cast<char *>(bytes), size);
    };
    libssh2_session_callback_set2(m_handle, LIBSSH2_CALLBACK_SEND, reinterpret_cast<libssh2_cb_generic *>(onSend));
    libssh2_session_callback_set2(m_handle, LIBSSH2_CALLBACK_RECV, reinterpret_cast<libssh2_cb_generic *>(onReceive));
    libssh2_session_set_blocking(m_handle, 0);
    // The time limits are the caller's; the library's own would cut them to a minute.
    libssh2_session_set_read_timeout(m_handle, std::numeric_limits<int>::max());
}

SSHSession::~SSHSession()
{
    if (libssh2_session_hostkey(m_handle, nullptr, nullptr))
        libssh2_session_disconnect(m_handle, "Normal shutdown");
    flush();
    // Freeing would wait for the server's answer to each open channel, unless reading fails.
    m_isLost = true;
    libssh2_session_free(m_handle);
}

HostKey SSHSession::handshake(const QStringList &knownKeyTypes)
{
    preferHostKeyTypes(knownKeyTypes);
    if (const int result = complete([this] { return libssh2_session_handshake(m_handle, m_socket.get()); }))
        throw m_isLost ? SSHTunnelError::hungUpOn(result) : SSHTunnelError::handshakeFailed(result);
    m_isGreeted = true;

    size_t size = 0;
    int type = LIBSSH2_HOSTKEY_TYPE_UNKNOWN;
    const char *blob = libssh2_session_hostkey(m_handle, &size, &type);
    if (!blob) {
        logError("SSH", "Failed to get server host key");
        throw SSHTunnelError::hostKeyVerificationFailed();
    }
    return { keyTypeName(type), QByteArray(blob, qsizetype(size)) };
}

void SSHSession::preferHostKeyTypes(const QStringList &types)
{
    const char **supported = nullptr;
    const int count = libssh2_session_supported_algs(m_handle, LIBSSH2_METHOD_HOSTKEY, &supported);
    if (count <= 0)
        return;
    QStringList order = signatureAlgorithms(types);
    for (int index = 0; index < count; ++index)
        order << supported[index];
    libssh2_free(m_handle, supported);
    order.removeDuplicates();
    libssh2_session_method_pref(m_handle, LIBSSH2_METHOD_HOSTKEY, order.join(',').toUtf8());
}

int SSHSession::complete(const std::function<int()> &call)
{
    while (!m_waiter.isStopped()) {
        const quint64 trafficBefore = m_traffic;
        const int result = call();
        flush();
        if (result != LIBSSH2_ERROR_EAGAIN)
            return result;
        // The answer may lie in the library's buffer already, behind a packet that was not it.
        if (m_traffic == trafficBefore)
            m_waiter.waitFor(readiness(true));
    }
    throw UserCancelled();
}

pollfd SSHSession::readiness(bool isReading) const
{
    return { m_socket.get(), short((isReading ? POLLIN : POLLRDHUP) | (m_unsent.isEmpty() ? 0 : POLLOUT)) };
}

void SSHSession::flush()
{
    if (m_unsent.isEmpty())
        return;
    const ssize_t sent = ::send(m_socket.get(), m_unsent.constData(), size_t(m_unsent.size()), MSG_NOSIGNAL);
    if (sent > 0) {
        m_unsent.remove(0, sent);
        m_traffic += quint64(sent);
    } else if (!socketWouldBlock()) {
        m_isLost = true;
    }
}

bool SSHSession::hasRoomToSend() const
{
    constexpr qsizetype longestQueue = 128 * 1024;
    return m_unsent.size() < longestQueue;
}

// libssh2 also talks to the SSH agent through these two, over a socket of its own that blocks. A failure is given
// as the negative error number.

ssize_t SSHSession::send(int socket, const char *bytes, size_t size)
{
    if (socket == m_socket.get()) {
        m_unsent.append(bytes, qsizetype(size));
        return ssize_t(size);
    }
    const ssize_t sent = ::send(socket, bytes, size, MSG_NOSIGNAL);
    return sent < 0 ? -errno : sent;
}

ssize_t SSHSession::receive(int socket, char *bytes, size_t size)
{
    if (socket != m_socket.get()) {
        const ssize_t received = m_waiter.waitFor({ socket, POLLIN }) ? recv(socket, bytes, size, 0) : 0;
        return received > 0 ? received : -ECONNRESET;
    }
    // The library reads on for as long as there are bytes, and a server may never run out of them. One that has said so
    // much before the end of the handshake is no SSH server.
    constexpr quint64 longestGreeting = 256 * 1024;
    if (!m_isGreeted && m_traffic > longestGreeting)
        return -ECONNRESET;
    const ssize_t received = m_isLost || m_waiter.isStopped() ? 0 : recv(socket, bytes, size, 0);
    if (received > 0) {
        m_traffic += quint64(received);
        return received;
    }
    if (received < 0 && socketWouldBlock())
        return -EAGAIN;
    m_isLost = true;
    return -ECONNRESET;
}

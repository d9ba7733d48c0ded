#include "connections/ssh/SSHTunnelError.h"

#include "platform/UUID.h"

#include <array>

SSHTunnelError SSHTunnelError::connectionFailed(const QString &detail)
{
    return SSHTunnelError("Cannot reach SSH server: " + detail);
}

SSHTunnelError SSHTunnelError::tcpConnectFailed(const QString &host, quint16 port)
{
    return connectionFailed("TCP connect to " + host + ':' + QString::number(port) + " failed");
}

SSHTunnelError SSHTunnelError::handshakeFailed(int code)
{
    return connectionFailed(QString("SSH handshake failed (code %1)").arg(code));
}

SSHTunnelError SSHTunnelError::hungUpOn(int code)
{
    return SSHTunnelError(handshakeFailed(code).message()
                          + ". The server hung up. After wrong passwords many refuse everybody from the same address "
                            "for a while, the right password too.");
}

SSHTunnelError SSHTunnelError::noAnswerDuringLogin() { return connectionFailed("No answer during login"); }

SSHTunnelError SSHTunnelError::authenticationFailed(AuthFailureReason reason)
{
    constexpr std::array texts { "SSH authentication failed: wrong password", "SSH key rejected by server",
                                 "The SSH key cannot be opened. Check its passphrase and its file.",
                                 "No SSH keys accepted by agent" };
    return SSHTunnelError(texts.at(size_t(reason)));
}

SSHTunnelError SSHTunnelError::hostKeyMismatch(const QString &host, const QString &expected, const QString &received)
{
    return SSHTunnelError(QString("Host key mismatch for %1. Expected %2, received %3.").arg(host, expected, received));
}

SSHTunnelError SSHTunnelError::hostKeyRevoked(const QString &host, const QString &fingerprint)
{
    return SSHTunnelError(QString("The host key of %1 (%2) is marked as revoked in known_hosts. It may have been "
                                  "stolen, so the connection was refused.")
                              .arg(host, fingerprint));
}

SSHTunnelError SSHTunnelError::hostKeyVerificationFailed() { return SSHTunnelError("Host key verification failed"); }

SSHTunnelError SSHTunnelError::destinationUnreachable(const QString &host, quint16 port)
{
    return SSHTunnelError("The SSH server could not connect to " + host + ", port " + QString::number(port)
                          + ". Check that the database is running, and its host and port as the SSH server sees them.");
}

SSHTunnelError SSHTunnelError::forwardingProhibited(const QString &host, quint16 port)
{
    return SSHTunnelError("The SSH server does not allow forwarding to " + host + ", port " + QString::number(port)
                          + '.');
}

SSHTunnelError SSHTunnelError::tunnelAlreadyExists(const QUuid &id)
{
    return SSHTunnelError("Tunnel already exists for connection " + uuidText(id));
}

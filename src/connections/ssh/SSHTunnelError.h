#pragma once

#include "platform/Error.h"

#include <QUuid>

/// What goes wrong on the way through an SSH server: reaching it, trusting it, logging in, getting on from there.
class SSHTunnelError final : public Error {
public:
    enum class AuthFailureReason { password, privateKey, unreadableKey, agentRejected };

    static SSHTunnelError connectionFailed(const QString &detail);
    static SSHTunnelError tcpConnectFailed(const QString &host, quint16 port);
    static SSHTunnelError handshakeFailed(int code);
    static SSHTunnelError hungUpOn(int code);
    static SSHTunnelError noAnswerDuringLogin();
    static SSHTunnelError authenticationFailed(AuthFailureReason reason);
    static SSHTunnelError hostKeyMismatch(const QString &host, const QString &expected, const QString &received);
    static SSHTunnelError hostKeyRevoked(const QString &host, const QString &fingerprint);
    static SSHTunnelError hostKeyVerificationFailed();
    static SSHTunnelError destinationUnreachable(const QString &host, quint16 port);
    static SSHTunnelError forwardingProhibited(const QString &host, quint16 port);
    static SSHTunnelError tunnelAlreadyExists(const QUuid &id);

private:
    using Error::Error;
};

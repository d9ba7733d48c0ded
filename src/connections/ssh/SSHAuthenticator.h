#pragma once

#include "model/connection/Connection.h"

#include <QCoroTask>
#include <memory>

class SSHSession;

/// One way of logging in to an SSH server.
class SSHAuthenticator {
public:
    virtual ~SSHAuthenticator() = default;

    /// On the session's thread. Throws SSHTunnelError when the server does not let the user in.
    virtual void authenticate(SSHSession &session, const QByteArray &user) const = 0;
};

/// The way that the configuration names. `secret` is the password, or the passphrase of the key file.
QCoro::Task<std::shared_ptr<const SSHAuthenticator>> makeAuthenticator(SSHConfig config, std::optional<QString> secret);

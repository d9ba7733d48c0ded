#pragma once

#include "connections/ssh/hostkeys/HostKeyVerifier.h"
#include "connections/ssh/SSHTunnelError.h"
#include "model/connection/Connection.h"

#include <QHash>
#include <QObject>
#include <memory>

class LibSSH2Tunnel;
class ServerLine;

/// Owns the tunnels, each under an identifier. When one dies, `brindleSSHTunnelDied` is posted.
class SSHTunnelManager final : public QObject {
public:
    void setHostKeyPrompt(HostKeyPrompt prompt) { m_prompt = std::move(prompt); }

    /// Opens a forward to the connection's host and port and gives its port on 127.0.0.1. `secret` is the SSH
    /// password or the passphrase of the key file. Throws SSHTunnelError, or UserCancelled on a stop.
    QCoro::Task<quint16> createTunnel(Connection connection, std::optional<QString> secret, QUuid tunnelID,
                                      std::stop_token stop = {}, Asker asker = {});

    /// Gives a tunnel another identifier and stops the one that had it. Does nothing when `from` has no tunnel.
    void adoptTunnel(const QUuid &from, const QUuid &to);

    /// Returns when the port is closed. A tunnel that is held ends with the last hold instead, unless its server is out of
    /// reach. An identifier without a tunnel is no error.
    QCoro::Task<> closeTunnel(QUuid tunnelID);

    /// To the SSH server; null without the tunnel.
    std::shared_ptr<const ServerLine> line(const QUuid &tunnelID) const;
    /// Of a tunnel that is alive.
    std::optional<quint16> localPort(const QUuid &tunnelID) const;
    /// The same, and holds the tunnel for a client that must not lose it. Null without one.
    std::shared_ptr<const quint16> hold(const QUuid &tunnelID) const;
    /// Why the SSH server did not take the tunnel's latest client to its destination, if it did not.
    std::optional<SSHTunnelError> refusal(const QUuid &tunnelID) const;

private:
    QCoro::Task<> reportDeath(std::weak_ptr<LibSSH2Tunnel> tunnel);

    HostKeyPrompt m_prompt;
    QHash<QUuid, std::shared_ptr<LibSSH2Tunnel>> m_tunnels;
};

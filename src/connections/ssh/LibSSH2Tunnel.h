#pragma once

#include "connections/ssh/hostkeys/HostKeyVerifier.h"
#include "connections/ssh/PortForward.h"
#include "model/connection/Connection.h"
#include "platform/sockets/ServerLine.h"
#include "platform/waiting/SerialQueue.h"

/// One forward from a port on 127.0.0.1, through an SSH server, to a host and port as that server sees them.
/// Held by std::shared_ptr and used on the main thread; a thread of its own does all that touches a socket.
class LibSSH2Tunnel final : public std::enable_shared_from_this<LibSSH2Tunnel> {
public:
    LibSSH2Tunnel(QString remoteHost, quint16 remotePort);
    ~LibSSH2Tunnel();

    /// Returns once the local port takes clients. Connecting, handshake and login each have the user's connection
    /// time-out, or 30 seconds. Throws SSHTunnelError or UserCancelled, and then releases all that it opened.
    QCoro::Task<> start(SSHConfig server, std::optional<QString> secret, HostKeyPrompt prompt, std::stop_token stop);

    const quint16 &localPort() const { return m_localPort; }

    /// To the SSH server.
    std::shared_ptr<const ServerLine> line() const { return m_line; }

    /// Why the latest client was closed at once, if it was.
    std::optional<SSHTunnelError> refusal() const;

    /// Of a started tunnel: with the reason if it died, with nothing if it was stopped. A dead one keeps its port until then,
    /// and closes what comes.
    QFuture<std::optional<QString>> ended() const { return m_ended; }

    /// Finishes when everything is closed.
    QFuture<void> stop();

private:
    template <typename Job>
    QCoro::Task<std::invoke_result_t<Job>> runStep(Job job, std::chrono::seconds limit, SSHTunnelError whenSilent);
    QCoro::Task<> open(SSHConfig server, std::optional<QString> secret, HostKeyPrompt prompt);
    std::optional<QString> forwardUntilEnd();
    void turnClientsAway();
    void release();

    const QString m_remoteHost;
    const quint16 m_remotePort;
    quint16 m_localPort = 0;
    const std::shared_ptr<ServerLine> m_line = std::make_shared<ServerLine>();
    std::atomic<ChannelRefusal> m_lastRefusal = ChannelRefusal::none;
    QFuture<std::optional<QString>> m_ended;
    std::stop_source m_stop;
    SocketWaiter m_waiter { m_stop.get_token() };

    // Touched on the queue only.
    std::optional<SSHSession> m_session;
    std::optional<PortForward> m_forward;
    /// After the tunnel's death.
    FileDescriptor m_listener;

    SerialQueue m_queue { "brindle.ssh" };
};

#include "connections/ssh/LibSSH2Tunnel.h"

#include "connections/ssh/SSHAuthenticator.h"
#include "model/UserSettings.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"

using namespace std::chrono_literals;

LibSSH2Tunnel::LibSSH2Tunnel(QString remoteHost, quint16 remotePort)
    : m_remoteHost(std::move(remoteHost)),
      m_remotePort(remotePort)
{
}

LibSSH2Tunnel::~LibSSH2Tunnel() { m_stop.request_stop(); }

QCoro::Task<> LibSSH2Tunnel::start(SSHConfig server, std::optional<QString> secret, HostKeyPrompt prompt,
                                   std::stop_token stop)
{
    const auto self = shared_from_this();
    const std::stop_callback onStop(stop, [this] { m_stop.request_stop(); });
    try {
        co_await open(server, secret, prompt);
    } catch (const std::exception &) {
        this->stop();
        throw;
    }
    m_ended = m_queue.run([this] { return forwardUntilEnd(); });
    m_queue.run([this] { turnClientsAway(); });
    logInfo("SSH",
            QString("Tunnel fully started on localhost:%1 → %2:%3")
                .arg(QString::number(m_localPort), m_remoteHost, QString::number(m_remotePort)));
}

std::optional<SSHTunnelError> LibSSH2Tunnel::refusal() const
{
    switch (m_lastRefusal) {
    case ChannelRefusal::none: return std::nullopt;
    case ChannelRefusal::unreachable: return SSHTunnelError::destinationUnreachable(m_remoteHost, m_remotePort);
    case ChannelRefusal::prohibited: return SSHTunnelError::forwardingProhibited(m_remoteHost, m_remotePort);
    }
}

QFuture<void> LibSSH2Tunnel::stop()
{
    m_stop.request_stop();
    // The job keeps the tunnel, so that nobody who drops it has to wait for its thread.
    return m_queue.run([self = shared_from_this()] { self->release(); });
}

/// The clock runs here, so that a job need only mind the stop that follows a failure.
template <typename Job>
QCoro::Task<std::invoke_result_t<Job>> LibSSH2Tunnel::runStep(Job job, std::chrono::seconds limit,
                                                              SSHTunnelError whenSilent)
{
    const auto step = m_queue.run(std::move(job));
    co_await waitAtMost(QFuture<void>(step), limit, m_stop.get_token());
    if (!step.isFinished())
        throw whenSilent;
    co_return co_await asTask(step);
}

QCoro::Task<> LibSSH2Tunnel::open(SSHConfig server, std::optional<QString> secret, HostKeyPrompt prompt)
{
    const auto limit = userConnectionTimeout().value_or(30s);
    const auto port = quint16(server.port);
    const auto authenticator = co_await makeAuthenticator(server, secret);
    const HostKeyVerifier verifier(server.host, port, prompt);

    const auto connect = [=, this] {
        FileDescriptor socket = connectSocket(server.host, port, limit, m_waiter);
        m_line->follow(socket.get());
        m_session.emplace(std::move(socket), m_waiter);
    };
    co_await runStep(connect, limit, SSHTunnelError::tcpConnectFailed(server.host, port));

    const auto handshake = [this, keyTypes = verifier.knownKeyTypes()] { return m_session->handshake(keyTypes); };
    const HostKey key = co_await runStep(handshake, limit, SSHTunnelError::handshakeFailed(LIBSSH2_ERROR_TIMEOUT));
    co_await verifier.verify(key, m_stop.get_token());

    const auto logInAndListen = [=, this] {
        authenticator->authenticate(*m_session, server.user.toUtf8());
        return m_forward.emplace(*m_session, m_waiter, m_remoteHost, m_remotePort, m_lastRefusal).localPort();
    };
    m_localPort = co_await runStep(logInAndListen, limit, SSHTunnelError::noAnswerDuringLogin());
}

std::optional<QString> LibSSH2Tunnel::forwardUntilEnd()
{
    std::optional<QString> causeOfDeath;
    try {
        m_forward->run();
    } catch (const SSHSessionEnded &end) {
        if (!m_waiter.isStopped()) {
            causeOfDeath = QString("Keep-alive failed (rc=%1)").arg(end.code);
            m_listener = m_forward->takeListener();
        }
    }
    release();
    return causeOfDeath;
}

/// Those who have logged in through the port may do so again, and another user of this machine could take a free one and
/// ask for their passwords.
void LibSSH2Tunnel::turnClientsAway()
{
    while (m_listener && !m_waiter.isStopped()) {
        const bool lacksDescriptors = !acceptClient(m_listener) && !socketWouldBlock();
        m_waiter.waitFor({ lacksDescriptors ? -1 : m_listener.get(), POLLIN },
                         lacksDescriptors ? 200ms : SocketWaiter::noLimit);
    }
    m_listener.close();
}

void LibSSH2Tunnel::release()
{
    m_forward.reset();
    m_session.reset();
    m_line->follow(-1);
}

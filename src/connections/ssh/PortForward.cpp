#include "connections/ssh/PortForward.h"

#include "platform/Log.h"
#include "platform/sockets/LocalClients.h"

using namespace std::chrono_literals;

PortForward::PortForward(SSHSession &session, const SocketWaiter &waiter, const QString &remoteHost, quint16 remotePort,
                         std::atomic<ChannelRefusal> &lastRefusal)
    : m_session(session),
      m_waiter(waiter),
      m_remoteHost(remoteHost.toUtf8()),
      m_remotePort(remotePort),
      m_lastRefusal(lastRefusal),
      m_listener(bindListener()),
      m_localPort(boundPort(m_listener))
{
    // No reply is asked for: the library would keep every one, and the socket notices a server that is gone.
    constexpr unsigned keepAliveSeconds = 10;
    libssh2_keepalive_config(m_session.handle(), 0, keepAliveSeconds);
}

void PortForward::run()
{
    for (std::chrono::milliseconds pause = 0ms; !m_waiter.isStopped();) {
        wait(pause);
        const quint64 trafficBefore = m_session.traffic();
        bool moved = openNextChannel();
        for (ChannelRelay &relay : m_relays)
            moved |= relay.pump();
        m_relays.remove_if([](const ChannelRelay &relay) { return relay.isFinished(); });
        const auto untilKeepAlive = sendKeepAliveIfDue();
        m_session.flush();
        if (m_session.isLost())
            throw SSHSessionEnded { LIBSSH2_ERROR_SOCKET_DISCONNECT };
        // Reading one channel takes in the packets of all, so only a round in which nothing moved leaves nothing to do.
        pause = moved || m_session.traffic() != trafficBefore ? 0s : untilKeepAlive;
    }
}

void PortForward::wait(std::chrono::milliseconds limit)
{
    const bool isReading = !m_relays.empty() || !m_clientsWithoutChannel.empty();
    std::vector<pollfd> sockets { m_session.readiness(isReading), { m_canAccept ? m_listener.get() : -1, POLLIN } };
    for (const ChannelRelay &relay : m_relays)
        sockets.push_back(relay.readiness());
    constexpr std::chrono::milliseconds pauseWithoutDescriptors = 200ms;
    m_waiter.wait(sockets, m_canAccept ? limit : std::min(limit, pauseWithoutDescriptors));
    m_canAccept = true;

    const pollfd &server = sockets[0], &listener = sockets[1];
    if (!isReading && (server.revents & (POLLRDHUP | POLLHUP | POLLERR)))
        throw SSHSessionEnded { LIBSSH2_ERROR_SOCKET_DISCONNECT };
    if (!listener.revents)
        return;
    FileDescriptor client = acceptClient(m_listener);
    if (!client)
        m_canAccept = socketWouldBlock();
    else if (m_relays.size() + m_clientsWithoutChannel.size() < mostLocalClients)
        m_clientsWithoutChannel.push_back(std::move(client));
}

bool PortForward::openNextChannel()
{
    if (m_clientsWithoutChannel.empty())
        return false;
    LIBSSH2_CHANNEL *channel
        = libssh2_channel_direct_tcpip_ex(m_session.handle(), m_remoteHost, m_remotePort, "127.0.0.1", m_localPort);
    char *reason = nullptr;
    if (channel) {
        m_lastRefusal = ChannelRefusal::none;
        m_relays.emplace_back(m_session, channel, std::move(m_clientsWithoutChannel.front()));
    } else if (libssh2_session_last_error(m_session.handle(), &reason, nullptr, 0) == LIBSSH2_ERROR_EAGAIN) {
        return false;
    } else {
        // The library gives the server's reason only in words.
        const QString words = QString::fromUtf8(reason);
        m_lastRefusal = words.contains("prohibited") ? ChannelRefusal::prohibited : ChannelRefusal::unreachable;
        logError("SSH Relay", "FAILED to open channel: " + words);
    }
    m_clientsWithoutChannel.pop_front();
    return true;
}

std::chrono::seconds PortForward::sendKeepAliveIfDue()
{
    int secondsToNext = 0;
    if (const int result = libssh2_keepalive_send(m_session.handle(), &secondsToNext); result < 0)
        throw SSHSessionEnded { result };
    return std::chrono::seconds(std::max(secondsToNext, 1));
}

#pragma once

#include "connections/ssh/ChannelRelay.h"

#include <atomic>
#include <deque>
#include <list>

/// Why the SSH server gave a client no channel.
enum class ChannelRefusal { none, unreachable, prohibited };

/// Accepts clients on a local port and relays each to one remote host and port, all on the calling thread.
class PortForward {
public:
    /// `lastRefusal` is set for each client before that learns anything, so other threads can tell why it was closed.
    PortForward(SSHSession &session, const SocketWaiter &waiter, const QString &remoteHost, quint16 remotePort,
                std::atomic<ChannelRefusal> &lastRefusal);

    quint16 localPort() const { return m_localPort; }

    /// Returns on a stop. Throws SSHSessionEnded.
    void run();
    FileDescriptor takeListener() { return std::move(m_listener); }

private:
    /// Sleeps, then accepts a client if one has come.
    void wait(std::chrono::milliseconds limit);
    bool openNextChannel();
    /// Gives the time until the next one is due.
    std::chrono::seconds sendKeepAliveIfDue();

    SSHSession &m_session;
    const SocketWaiter &m_waiter;
    QByteArray m_remoteHost;
    quint16 m_remotePort;
    std::atomic<ChannelRefusal> &m_lastRefusal;
    FileDescriptor m_listener;
    quint16 m_localPort;
    /// False right after the system had no file descriptor left for a client, who then still waits.
    bool m_canAccept = true;
    /// The library opens one channel at a time.
    std::deque<FileDescriptor> m_clientsWithoutChannel;
    std::list<ChannelRelay> m_relays;
};

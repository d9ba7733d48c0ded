#pragma once

#include "connections/ssh/ChannelRelay.h"

#include <deque>
#include <list>

/// Accepts clients on a local port and relays each to one remote host and port, all on the calling thread.
class PortForward {
public:
    PortForward(SSHSession &session, const SocketWaiter &waiter, const QString &remoteHost, quint16 remotePort);

    quint16 localPort() const { return m_localPort; }

    /// Returns on a stop. Throws SSHSessionEnded.
    void run();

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
    FileDescriptor m_listener;
    quint16 m_localPort;
    /// The library opens one channel at a time.
    std::deque<FileDescriptor> m_clientsWithoutChannel;
    std::list<ChannelRelay> m_relays;
};

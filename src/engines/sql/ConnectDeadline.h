#pragma once

#include "platform/sockets/Dialling.h"

/// Ends the waits of one attempt to connect: when its time is up, or when the user stops it.
class ConnectDeadline {
public:
    ConnectDeadline(std::chrono::seconds limit, std::stop_token stop)
        : m_timer(limit, Qt::PreciseTimer),
          m_waiter(std::move(stop))
    {
    }

    // Both throw DatabaseError.
    QStringList lookUp(const QString &host) const;
    DialledServer dial(const QString &host, qint64 port) const;

    /// Waits for POLLIN or POLLOUT; false when the attempt is over first, or one of so many equal parts of its time.
    bool waitFor(int socket, short event, qsizetype parts = 1) const;
    /// At least one second.
    std::chrono::seconds remaining() const;
    /// Throws `queryCancelled` after a stop and `connectionFailed` when the time is up.
    void throwIfOver() const;

private:
    QDeadlineTimer m_timer;
    SocketWaiter m_waiter;
};

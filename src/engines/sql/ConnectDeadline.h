#pragma once

#include <QDeadlineTimer>
#include <stop_token>

/// Ends the waits of one attempt to connect: when its time is up, or when the user stops it.
class ConnectDeadline {
public:
    ConnectDeadline(std::chrono::seconds limit, std::stop_token stop) : m_timer(limit), m_stop(std::move(stop)) { }

    /// Waits for POLLIN or POLLOUT; false when the attempt is over first.
    bool waitFor(int socket, short event) const;
    /// Throws `queryCancelled` after a stop and `connectionFailed` when the time is up.
    void throwIfOver() const;

private:
    QDeadlineTimer m_timer;
    std::stop_token m_stop;
};

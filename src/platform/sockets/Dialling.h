#pragma once

// The one way to a TCP server. Both steps block, and end with the deadline or a stop.

#include "platform/Error.h"
#include "platform/sockets/SocketWaiter.h"

#include <QDeadlineTimer>
#include <QStringList>

/// Its message is the system's reason, which names neither host nor port.
class DialError final : public Error {
public:
    using Error::Error;
};

/// The host's numeric addresses, at least one, in the order in which to try them. Throws DialError.
QStringList lookUpHost(const QString &host, QDeadlineTimer deadline, const std::stop_token &stop);

struct DialledServer {
    /// Does not block, and is not inherited by a child process.
    FileDescriptor socket;
    QString address;
};

/// Tries each numeric address in turn, for an equal share of the time that is left. Throws DialError.
DialledServer dial(const QStringList &addresses, quint16 port, QDeadlineTimer deadline, const SocketWaiter &waiter);

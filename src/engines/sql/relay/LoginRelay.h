#pragma once

#include "model/connection/Connection.h"

#include <QThread>
#include <functional>
#include <stop_token>

class QTcpServer;

/// For clients that are not ours: with "prefer" they would believe whoever says that the server has no TLS. To be used once
/// a session of our own has found that it has.
inline Connection insistingOnTLS(Connection connection)
{
    if (connection.sslMode == SSLMode::prefer)
        connection.sslMode = SSLMode::require;
    return connection;
}

/// Whether a client may talk to the server in plain text where others listen. A tunnel ends on this machine.
bool mayBeOverheard(const Connection &connection, bool isTunnelled);

/// Asks a MySQL server as the program's own sessions do before they log in, certificate included. Blocks. Throws
/// DatabaseError.
bool mySQLServerHasTLS(const Connection &connection, const std::stop_token &stop);

/// A way to one server for clients that are not ours. It listens on 127.0.0.1 as long as it lives, and ends a login before
/// the password would go where others can read it.
class LoginRelay {
public:
    /// Of the server's tunnel at this moment, which each client then holds. Throws Error, which the client gets to read.
    using TunnelPort = std::function<std::shared_ptr<const quint16>()>;

    /// Whether the clients of its engine are less careful with a password than this program.
    static bool isNeeded(const Connection &connection, bool isTunnelled);

    /// To the connection's host and port, or through its tunnel. Throws Error.
    explicit LoginRelay(const Connection &connection, const TunnelPort &tunnelPort = {});
    ~LoginRelay();
    Q_DISABLE_COPY_MOVE(LoginRelay)

    quint16 port() const;

private:
    /// The latest first. While a client holds one, it also takes others, such as one that cancels a query.
    QList<std::weak_ptr<const quint16>> m_tunnels;
    std::stop_source m_stop;
    std::unique_ptr<QTcpServer> m_server;
    QThread m_thread;
    /// The parent of all that the thread carries.
    QObject *m_carrier = new QObject;
};

#pragma once

#include "model/connection/Connection.h"

#include <QThread>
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

/// A way to a server for clients that are less careful with a password than this program. It listens on 127.0.0.1 as long
/// as it lives, and ends a login before the password would go where others can read it.
class LoginRelay {
public:
    /// Whether the clients of its engine need one: there may be no TLS although they hold a password. A tunnel ends on
    /// this machine.
    static bool isNeeded(const Connection &connection, bool isTunnelled);

    /// To the connection's host and port. Throws Error.
    explicit LoginRelay(const Connection &connection);
    ~LoginRelay();
    Q_DISABLE_COPY_MOVE(LoginRelay)

    quint16 port() const { return m_port; }

private:
    std::stop_source m_stop;
    QThread m_thread;
    QTcpServer *m_server;
    quint16 m_port;
};

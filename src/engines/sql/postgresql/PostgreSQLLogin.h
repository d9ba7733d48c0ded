#pragma once

#include "model/connection/Connection.h"

#include <libpq-fe.h>
#include <memory>
#include <stop_token>

struct FinishPostgreSQLHandle {
    void operator()(PGconn *handle) const { PQfinish(handle); }
};
using PostgreSQLHandle = std::unique_ptr<PGconn, FinishPostgreSQLHandle>;

/// All that it takes to open a connection to a PostgreSQL server.
struct PostgreSQLLogin {
    Connection connection;
    std::optional<QString> password;
    /// Through a tunnel: the name that the certificate must bear. The connection's host is then the tunnel's address.
    std::optional<QString> certificateHost;
    /// By which others find the session on the server. A pooler, which hands the server's sessions on, tells each its client.
    QString sessionName = newSessionName();

    static QString newSessionName();

    /// Within the time that the user's settings allow. Throws `connectionFailed`, with the server's code when it was the
    /// server that refused.
    PostgreSQLHandle open(const std::stop_token &stop) const;
};

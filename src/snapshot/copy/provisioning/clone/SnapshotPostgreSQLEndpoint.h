#pragma once

#include "model/connection/Connection.h"

#include <functional>
#include <memory>

class PostgreSQLEngine;

/// How `pg_dump` or `psql` reach one database.
struct SnapshotPostgreSQLEndpoint {
    /// As it is saved.
    Connection connection;
    std::optional<QString> password;
    /// Of a connection through SSH: where the tunnel of its open session listens on 127.0.0.1.
    std::optional<quint16> tunnelPort;
    /// Of a source that others use: an open session there, for GivingWay.
    std::shared_ptr<PostgreSQLEngine> watcher;
    /// Called on the main thread whenever its schema is read from the beginning again, since it has made way for others.
    std::function<void()> onNewAttempt = [] { };
};

/// A container can neither reach a tunnel nor see this machine's certificates, so it cannot dump such a source.
inline bool needsHostPostgreSQLTools(const Connection &source)
{
    return source.sshConfig || source.sslMode == SSLMode::verifyCa || source.sslMode == SSLMode::verifyFull;
}

#include "model/connection/ConnectionDestination.h"

#include "model/connection/Connection.h"

bool leadToSameDatabase(const Connection &one, const Connection &other)
{
    const auto destination = [](const Connection &connection) {
        const SSHConfig tunnel = connection.sshConfig.value_or(SSHConfig());
        return std::tuple(connection.id, connection.type, connection.host, connection.port, connection.database,
                          connection.filePath, tunnel.host, tunnel.port);
    };
    return destination(one) == destination(other);
}

QString addressOf(const Connection &connection)
{
    if (connection.type == DatabaseType::sqlite)
        return connection.filePath.value_or("");
    // A MongoDB server that is found through SRV records has no port of its own.
    const QString port = connection.port > 0 ? ':' + QString::number(connection.port) : QString();
    return connection.host + port + '/' + connection.database;
}

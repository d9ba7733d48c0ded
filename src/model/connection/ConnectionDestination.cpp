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

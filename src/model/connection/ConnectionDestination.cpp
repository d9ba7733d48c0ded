/*
 * Tells whether two connections reach the same database, and writes a connection's address for
 * display.
 */
#include "model/connection/ConnectionDestination.h"

#include "model/connection/Connection.h"

static auto placeOf(const Connection &connection)
{
    // No tunnel compares like one with an empty host and port 22. The user, the SSL mode and the
    // tunnel's login are left out, so a change to them keeps the place the same.
    const SSHConfig tunnel = connection.sshConfig.value_or(SSHConfig());
    return std::tuple(connection.id, connection.type, connection.host, connection.port, connection.filePath,
                      connection.database, tunnel.host, tunnel.port);
}

bool leadToSameDatabase(const Connection &one, const Connection &other) { return placeOf(one) == placeOf(other); }

QString addressOf(const Connection &connection)
{
    if (connection.type == DatabaseType::sqlite)
        return connection.filePath.value_or("");
    // A MongoDB server that is found through SRV records has no port of its own.
    const QString port = connection.port > 0 ? ':' + QString::number(connection.port) : QString();
    return connection.host + port + '/' + connection.database;
}

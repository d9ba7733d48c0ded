#include "model/connection/ConnectionDestination.h"

#include "model/connection/Connection.h"

static auto serverOf(const Connection &connection)
{
    const SSHConfig tunnel = connection.sshConfig.value_or(SSHConfig());
    return std::tuple(connection.type, connection.host, connection.port, connection.filePath, tunnel.host, tunnel.port);
}

bool leadToSameDatabase(const Connection &one, const Connection &other)
{
    return one.id == other.id && serverOf(one) == serverOf(other) && one.database == other.database;
}

bool mayWaitForEachOther(const Connection &one, const Connection &other)
{
    // On MySQL a statement reaches into every database.
    return serverOf(one) == serverOf(other) && (one.type == DatabaseType::mysql || one.database == other.database);
}

QString addressOf(const Connection &connection)
{
    if (connection.type == DatabaseType::sqlite)
        return connection.filePath.value_or("");
    // A MongoDB server that is found through SRV records has no port of its own.
    const QString port = connection.port > 0 ? ':' + QString::number(connection.port) : QString();
    return connection.host + port + '/' + connection.database;
}

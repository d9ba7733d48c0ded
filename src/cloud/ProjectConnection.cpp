#include "cloud/ProjectConnection.h"

#include "connections/ConnectionManager.h"
#include "model/engine/DatabaseError.h"
#include "platform/Log.h"
#include "platform/Stopping.h"

QCoro::Task<> testCloudProjectConnection(ConnectionManager *connections, CloudProject project, QString password,
                                         std::stop_token stop)
{
    try {
        const ConnectionSecrets secrets { .password = password };
        ConnectionSession session = co_await connections->openSession(project.makeConnection(), secrets, stop);
        co_await session.close();
    } catch (const std::exception &error) {
        if (!stop.stop_requested()) {
            logError("Cloud",
                     "testCloudProjectConnection failed for project " + project.id + ": " + errorMessage(error));
            throw;
        }
    }
    throwIfStopped(stop);
}

bool isRefusedLogin(const std::exception &error)
{
    const auto *databaseError = dynamic_cast<const DatabaseError *>(&error);
    return databaseError && databaseError->sqlState().startsWith("28");
}

Connection saveProjectConnection(ConnectionManager &connections, const CloudProject &project, const QString &name)
{
    const QList<Connection> &saved = connections.connections();
    const auto match = std::ranges::find_if(saved, [&](const Connection &each) {
        return each.host == project.host && each.database == project.database && each.user == project.user;
    });
    Connection connection = match == saved.end() ? project.makeConnection() : *match;
    connection.name = name;
    connection.port = project.port;
    connection.sslMode = std::max(connection.sslMode, project.sslMode);
    connections.saveConnection(connection);
    return connection;
}

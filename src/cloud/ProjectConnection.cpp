#include "cloud/ProjectConnection.h"

#include "cloud/CloudAccountStore.h"
#include "connections/ConnectionManager.h"
#include "model/engine/DatabaseError.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"

static bool isPooler(const QString &host) { return host.endsWith(".pooler.supabase.com"); }

static bool leadsTo(const Connection &connection, const CloudProject &project)
{
    const bool hasMoved = isPooler(connection.host) && isPooler(project.host);
    return connection.database == project.database && connection.user == project.user
        && (connection.host == project.host || hasMoved);
}

QString projectAdvice(const Connection &connection, const CloudAccountStore &accounts)
{
    for (const CloudAccount &account : accounts.accounts()) {
        for (const CloudProject &project : accounts.projects(account.id).value_or(QList<CloudProject>())) {
            if (leadsTo(connection, project))
                return project.advice();
        }
    }
    return isPooler(connection.host) || connection.host.endsWith(".supabase.co")
        ? "If Supabase has paused the project, restore it on its dashboard."
        : QString();
}

std::optional<Connection> savedConnectionTo(const CloudProject &project, const ConnectionManager &connections)
{
    for (Connection saved : connections.connections()) {
        if (leadsTo(saved, project)) {
            if (!project.isHostGuessed)
                saved.host = project.host;
            return saved;
        }
    }
    return std::nullopt;
}

static Connection connectionTo(const CloudProject &project, const ConnectionManager &connections)
{
    if (const auto saved = savedConnectionTo(project, connections))
        return *saved;
    Connection added = project.makeConnection();
    added.name = project.displayName;
    return added;
}

bool isRefusedLogin(const std::exception &error)
{
    const auto *databaseError = dynamic_cast<const DatabaseError *>(&error);
    return databaseError && databaseError->sqlState().startsWith("28");
}

QCoro::Task<> testCloudProjectConnection(ConnectionManager *connections, CloudProject project, QString password,
                                         std::stop_token stop)
{
    try {
        ConnectionSession session
            = co_await connections->openSession(connectionTo(project, *connections), { { password }, stop });
        co_await session.close();
    } catch (const std::exception &error) {
        if (!stop.stop_requested()) {
            logError("Cloud",
                     "testCloudProjectConnection failed for project " + project.id + ": " + errorMessage(error));
            if (!project.advice().isEmpty() && !isRefusedLogin(error))
                throw Error(project.advice());
            throw;
        }
    }
    throwIfStopped(stop);
}

Connection saveProjectConnection(ConnectionManager &connections, const CloudProject &project, const QString &newName)
{
    Connection connection = connectionTo(project, connections);
    if (!newName.isEmpty())
        connection.name = newName;
    connections.saveConnection(connection);
    return connection;
}

#include "cloud/ProjectConnection.h"

#include "connections/ConnectionManager.h"
#include "model/engine/DatabaseError.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"

std::optional<Connection> savedConnectionTo(const CloudProject &project, const ConnectionManager &connections)
{
    const auto isPooler = [](const QString &host) { return host.endsWith(".pooler.supabase.com"); };
    for (Connection saved : connections.connections()) {
        const bool hasMoved = isPooler(saved.host) && isPooler(project.host);
        if (saved.database == project.database && saved.user == project.user
            && (saved.host == project.host || hasMoved)) {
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

/// As of the last listing, so it forbids nothing, but explains a failure.
static QString adviceFor(const CloudProject &project)
{
    const QString trouble = project.trouble();
    return trouble == "paused"
        ? "The project is paused. Restore it on Supabase’s dashboard, then refresh the project list."
        : trouble.isEmpty()
        ? QString()
        : QString("Supabase says of this project: “%1”. Try again in a few minutes, or look at its dashboard.")
              .arg(trouble);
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
            if (const QString advice = adviceFor(project); !advice.isEmpty() && !isRefusedLogin(error))
                throw Error(advice);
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

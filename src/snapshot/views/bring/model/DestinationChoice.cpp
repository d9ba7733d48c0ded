#include "snapshot/views/bring/model/DestinationChoice.h"

#include "connections/ConnectionManager.h"
#include "model/connection/ConnectionDestination.h"
#include "snapshot/copy/DevelopmentDatabase.h"
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"
#include "snapshot/copy/provisioning/SnapshotPostgreSQLRuntime.h"
#include "snapshot/copy/provisioning/clone/SnapshotPostgreSQLEndpoint.h"

static bool isWritableForDevelopment(const Connection &connection)
{
    return connection.type == DatabaseType::postgresql && !connection.isReadOnly && isDevelopmentDatabase(connection);
}

DestinationChoice::DestinationChoice(const ConnectionManager &connections, Connection source)
    : isSupabaseSource(isSupabaseDatabase(source, {})),
      m_connections(connections),
      m_source(std::move(source))
{
    for (const Mode kind : { Mode::localPostgreSQL, Mode::existing }) {
        if (const QList<Connection> offered = candidates(kind); !offered.isEmpty())
            m_selectedIDs[kind] = std::ranges::max_element(offered, {}, &Connection::lastConnectedAt)->id;
    }
}

QList<Connection> DestinationChoice::candidates(Mode kind) const
{
    if (kind == Mode::docker)
        return {};
    const auto isSuitable = kind == Mode::existing ? isWritableForDevelopment : canHoldSnapshotDatabases;
    QList<Connection> offered = m_connections.connections();
    offered.removeIf([&](const Connection &connection) {
        return connection.id == m_source.id || connection.managedSnapshot || !isSuitable(connection);
    });
    std::ranges::stable_sort(offered, [](const Connection &left, const Connection &right) {
        return left.name.toLower().localeAwareCompare(right.name.toLower()) < 0;
    });
    return offered;
}

std::optional<Connection> DestinationChoice::selected() const
{
    const QList<Connection> offered = candidates(mode);
    const auto found = std::ranges::find(offered, m_selectedIDs.value(mode), &Connection::id);
    return found == offered.end() ? std::nullopt : std::optional(*found);
}

QString DestinationChoice::labelOf(const Connection &candidate) const
{
    const bool isOnly = std::ranges::count(candidates(mode), candidate.name, &Connection::name) < 2;
    return isOnly ? candidate.name : candidate.name + " — " + addressOf(candidate);
}

std::optional<QString> DestinationChoice::obstacleTo(Mode kind) const
{
    const QString toolsAreMissing = "This source needs pg_dump and psql. Install the postgresql-client package, or "
                                    "choose an existing database.";
    switch (kind) {
    case Mode::docker:
        if (!capabilities.dockerAvailable)
            return "Docker is unavailable. Start Docker and make sure that you may use it, or choose another "
                   "destination.";
        if (!capabilities.hostPostgreSQLToolsAvailable && needsHostPostgreSQLTools(m_source))
            return toolsAreMissing;
        break;
    case Mode::localPostgreSQL:
        if (isSupabaseSource)
            return "A Supabase database needs Docker or an existing local Supabase database.";
        if (!capabilities.hostPostgreSQLToolsAvailable)
            return toolsAreMissing;
        if (candidates(kind).isEmpty())
            return "No writable Local/Development connection to a PostgreSQL server on this computer is available.";
        break;
    case Mode::existing:
        if (candidates(kind).isEmpty())
            return "No writable Local/Development PostgreSQL connection is available.";
        break;
    }
    return std::nullopt;
}

void DestinationChoice::chooseBestMode()
{
    for (const Mode kind : { Mode::docker, Mode::localPostgreSQL, Mode::existing }) {
        if (canUse(kind)) {
            mode = kind;
            return;
        }
    }
}

QString DestinationChoice::serverName() const
{
    const QString name = isSupabaseSource ? "Supabase PostgreSQL" : "PostgreSQL";
    return sourceMajorVersion ? name + ' ' + QString::number(*sourceMajorVersion) : name;
}

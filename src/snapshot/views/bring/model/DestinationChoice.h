#pragma once

#include "model/connection/Connection.h"
#include "snapshot/copy/provisioning/LocalSnapshotCapabilities.h"

class ConnectionManager;

/// Where the copy of one source is to go, and where it could. It follows the saved connections.
class DestinationChoice {
public:
    /// In the order of preference.
    enum class Mode { docker, localPostgreSQL, existing };

    DestinationChoice(const ConnectionManager &connections, Connection source);

    /// The local servers, or the databases that may be written into, by name. None for Docker.
    QList<Connection> candidates(Mode kind) const;
    /// Among the candidates of `mode`; at first the one that was connected last.
    std::optional<Connection> selected() const;
    void select(const QUuid &id) { m_selectedIDs[mode] = id; }
    /// Its name, with its address where another candidate has the same name.
    QString labelOf(const Connection &candidate) const;

    /// What stands in the way, for the user to read.
    std::optional<QString> obstacleTo(Mode kind) const;
    bool canUse(Mode kind) const { return !obstacleTo(kind); }
    bool isReady() const { return canUse(mode) && (mode == Mode::docker || selected()); }
    void chooseBestMode();

    /// "PostgreSQL 16": what the source runs, as far as that is known.
    QString serverName() const;

    Mode mode = Mode::docker;
    LocalSnapshotCapabilities capabilities;
    std::optional<int> sourceMajorVersion;
    bool isSupabaseSource;

private:
    const ConnectionManager &m_connections;
    const Connection m_source;
    QMap<Mode, QUuid> m_selectedIDs;
};

#pragma once

#include "connections/ConnectionManager.h"

/// A notebook's way to the database: the connection of its tab, and never another that happens to be open.
struct NotebookSession {
    ConnectionManager &manager;
    QUuid connectionId;

    /// Null while the connection is not open, or is of another kind.
    template <typename Engine> std::shared_ptr<Engine> engine() const { return manager.engineOf<Engine>(connectionId); }

    /// As it was opened, else as it is saved.
    std::optional<Connection> connection() const
    {
        return engine<DatabaseEngine>() ? manager.activeConnection() : manager.connection(connectionId);
    }

    /// For results. A connection that was edited leads to where it did until it is opened anew, but has its new name.
    QString sourceName() const
    {
        return connection()->name + (manager.isSessionOutdated() ? " (before it was changed)" : "");
    }

    bool isMongo() const { return connection() && connection()->type == DatabaseType::mongodb; }
};

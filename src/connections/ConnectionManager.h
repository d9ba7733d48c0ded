#pragma once

#include "connections/ConnectionSession.h"
#include "platform/LatestRequest.h"
#include "platform/JsonFile.h"

/// Owns the saved connections and the one active session. For the main thread.
///
/// It posts `brindleConnectionsChanged` after each write, and `brindleDisconnected` when the active connection is
/// removed. Secrets are stored through ConnectionSecrets.
class ConnectionManager final : public QObject {
    Q_OBJECT
public:
    /// What the floors above contribute. Each may be left out.
    struct Hooks {
        /// `askAboutHostKey` in the window. Without it an SSH server whose key is not known is refused.
        HostKeyPrompt hostKeyPrompt;
        /// Drops the tabs of a connection that was removed.
        std::function<void(const QUuid &)> forgetConnection;
        /// Before connecting to a snapshot that lives in Docker; gets its password.
        std::function<QCoro::Task<>(Connection, std::optional<QString>)> startManagedSnapshotContainer;
        /// Removes what a snapshot occupies, and then calls `deleteConnection`.
        std::function<QCoro::Task<>(Connection)> deleteManagedSnapshotConnection;
    };

    /// Loads the saved connections: from `storagePath`, else from the program's own connections.json.
    explicit ConnectionManager(const std::optional<QString> &storagePath = {}, QObject *parent = nullptr);

    void setHooks(Hooks hooks);

    const QList<Connection> &connections() const { return m_connections; }
    std::optional<Connection> connection(const QUuid &id) const;

    // These three change the list in any case; a failure to write it is only logged.
    void addConnection(const Connection &connection);
    /// Does nothing when no saved connection has this identifier.
    void updateConnection(const Connection &connection);
    /// With its secrets.
    void deleteConnection(QUuid id);

    /// Replaces or appends. Throws FileError, and then nothing has changed.
    void saveConnection(const Connection &connection);
    /// What the user means by deleting: disconnects if it is the active one, deletes it, and has its tabs forgotten.
    QCoro::Task<> removeConnection(Connection connection);

    /// As it was when it was connected. Present exactly when there is an engine.
    const std::optional<Connection> &activeConnection() const { return m_activeConnection; }
    const std::shared_ptr<DatabaseEngine> &activeEngine() const { return m_activeEngine; }
    /// Null also when the active engine is of another kind.
    template <typename Engine> std::shared_ptr<Engine> activeEngineAs() const
    {
        return std::dynamic_pointer_cast<Engine>(m_activeEngine);
    }
    /// Null also while another connection is the open one: what was meant for one server must never reach another.
    template <typename Engine> std::shared_ptr<Engine> engineOf(const QUuid &connectionId) const
    {
        return m_activeConnection && m_activeConnection->id == connectionId ? activeEngineAs<Engine>() : nullptr;
    }
    const std::optional<SchemaInfo> &currentSchema() const { return m_currentSchema; }
    void setCurrentSchema(std::optional<SchemaInfo> schema);
    /// Reads the active schema again if the run of `sql` may have changed it. After a failure the old one stays.
    QCoro::Task<> refreshSchemaAfter(QString sql);
    bool isConnecting() const { return m_isConnecting; }

    /// Opens a session with the stored secrets and reads its schema; only then does it replace the active one, which
    /// a failure or a stop leaves untouched. Throws UserCancelled while another connect runs. Secrets that are `given`
    /// hold over the stored ones, for this session only.
    QCoro::Task<> connect(Connection connection, std::stop_token stop = {}, ConnectionSecrets given = {});
    /// The same between `brindleConnecting` and `brindleConnected` or `brindleConnectionFailed`. A stop that leaves
    /// no session ends with `brindleDisconnected` instead.
    QCoro::Task<> connectAndAnnounce(Connection connection, std::stop_token stop, ConnectionSecrets given = {});
    /// Throws UserCancelled while a connect runs; after any failure the session is still active.
    QCoro::Task<> disconnect();

    /// A session beside the active one, for the caller to close.
    QCoro::Task<ConnectionSession> openSession(Connection connection, ConnectionSecrets secrets,
                                               std::stop_token stop = {});

    /// The active session's tunnel stands under the identifier of its connection.
    const SSHTunnelManager &tunnels() const { return m_tunnels; }

signals:
    void connectionsChanged();
    /// `activeConnection`, `activeEngine` and `currentSchema` all have their new values by then.
    void activeSessionChanged();
    void currentSchemaChanged();
    /// After `currentSchemaChanged`, when `refreshSchemaAfter` was the cause. The routines are still to be listed.
    void schemaRefreshed();
    void isConnectingChanged();

private:
    qsizetype indexOf(const QUuid &id) const;
    void publishConnections();
    QCoro::Task<> openAndActivate(Connection connection, std::stop_token stop, ConnectionSecrets given);
    QCoro::Task<> activate(Connection connection, ConnectionSession session, SchemaInfo schema);
    void setActiveSession(std::optional<Connection> connection, std::shared_ptr<DatabaseEngine> engine,
                          std::optional<SchemaInfo> schema);
    void setConnecting(bool isConnecting);

    Hooks m_hooks;
    JsonFile m_file;
    QList<Connection> m_connections;
    SSHTunnelManager m_tunnels;
    std::optional<Connection> m_activeConnection;
    std::shared_ptr<DatabaseEngine> m_activeEngine;
    std::optional<SchemaInfo> m_currentSchema;
    LatestRequest m_schemaRequest;
    /// The schema was last asked for inside the user's transaction.
    bool m_isSchemaUncommitted = false;
    bool m_isConnecting = false;
};

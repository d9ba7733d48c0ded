#include "connections/ConnectionSession.h"

#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/driver/MongoClient.h"
#include "engines/mongo/driver/MongoURI.h"
#include "engines/sql/mysql/MySQLEngine.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "engines/sql/sqlite/SQLiteEngine.h"
#include "model/engine/RequestOwner.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"

#include <QFileInfo>

namespace {

/// The connection with the host and port at which its tunnel must end.
Connection withTunnelDestination(Connection connection)
{
    // For MongoDB these hold over the host and the port.
    const bool namesOwnServers = connection.connectionString || connection.mongoHosts || connection.mongoUseSrv == true;
    if (const auto uri = buildURI(connection, {}); uri && namesOwnServers && connection.type == DatabaseType::mongodb)
        std::tie(connection.host, connection.port) = tunnelDestination(*uri);
    for (const qint64 port : { connection.port, connection.sshConfig->port }) {
        if (port < 1 || port > 65535)
            throw Error("Database and SSH ports must be between 1 and 65535.");
    }
    return connection;
}

/// Through a tunnel the engine dials the tunnel's end, while the certificate must still name the saved host.
template <typename Engine>
auto makeServerEngine(Connection connection, const std::optional<QString> &password, std::optional<quint16> tunnelPort)
{
    std::optional<QString> certificateHost;
    if (tunnelPort) {
        certificateHost = std::exchange(connection.host, "127.0.0.1");
        connection.port = *tunnelPort;
    }
    return std::make_shared<Engine>(connection, password, certificateHost);
}

auto makeSQLiteEngine(const Connection &connection, const std::optional<QString> &key)
{
    const QString path = connection.filePath.value_or(connection.database);
    // A new, empty file in its place would look as if the data had been deleted.
    if (connection.lastConnectedAt && path.startsWith('/') && !QFileInfo::exists(path))
        throw DatabaseError::connectionFailed(QString("The file %1 is no longer there.").arg(path));
    SQLiteEngine::PassphraseProvider provider;
    if (connection.sqliteEncryptionEnabled)
        provider = [key] { return key; };
    return std::make_shared<SQLiteEngine>(path, provider, connection.isReadOnly);
}

std::shared_ptr<DatabaseEngine> makeEngine(const Connection &connection, const std::optional<QString> &password,
                                           std::optional<quint16> tunnelPort)
{
    switch (connection.type) {
    case DatabaseType::postgresql: return makeServerEngine<PostgreSQLEngine>(connection, password, tunnelPort);
    case DatabaseType::mysql: return makeServerEngine<MySQLEngine>(connection, password, tunnelPort);
    case DatabaseType::sqlite: return makeSQLiteEngine(connection, password);
    case DatabaseType::mongodb: return std::make_shared<MongoEngine>(connection, password, tunnelPort);
    }
}

}

QCoro::Task<ConnectionSession> ConnectionSession::open(SSHTunnelManager *tunnels, Connection connection,
                                                       ConnectOptions options)
{
    const std::stop_token &stop = options.stop;
    ConnectionSession session(tunnels);
    std::optional<quint16> tunnelPort;
    if (connection.sshConfig)
        tunnelPort = co_await tunnels->createTunnel(withTunnelDestination(connection), options.secrets.ssh,
                                                    session.m_tunnelID, stop, options.asker);
    std::exception_ptr failure;
    try {
        session.m_engine = makeEngine(connection, options.secrets.password, tunnelPort);
        if (session.m_tunnels)
            session.m_engine->setWay(session.m_tunnels->line(session.m_tunnelID));
        co_await asTask(session.m_engine->connect(stop));
        throwIfStopped(stop);
        co_return std::move(session);
    } catch (const std::exception &) {
        // The engine then knows only that the tunnel's local port hung up on it.
        const auto refusal = session.m_tunnels ? session.m_tunnels->refusal(session.m_tunnelID) : std::nullopt;
        failure = refusal && !stop.stop_requested() ? std::make_exception_ptr(*refusal) : std::current_exception();
    }
    co_await session.close();
    std::rethrow_exception(failure);
}

ConnectionSession &ConnectionSession::operator=(ConnectionSession &&other) noexcept
{
    std::swap(m_tunnels, other.m_tunnels);
    std::swap(m_tunnelID, other.m_tunnelID);
    std::swap(m_engine, other.m_engine);
    return *this;
}

ConnectionSession::~ConnectionSession()
{
    if (m_tunnels)
        launch(m_tunnels->closeTunnel(m_tunnelID));
}

QCoro::Task<> ConnectionSession::close()
{
    const ConnectionSession closing = std::move(*this);
    co_await disconnectQuietly(closing.m_engine);
    if (closing.m_tunnels)
        co_await closing.m_tunnels->closeTunnel(closing.m_tunnelID);
}

void ConnectionSession::abandon()
{
    const ConnectionSession closing = std::move(*this);
    launch(disconnectQuietly(closing.m_engine));
}

Connection afterEdit(Connection open, const Connection &saved)
{
    const auto take = [&](auto... fields) { ((open.*fields = saved.*fields), ...); };
    take(&Connection::name, &Connection::color, &Connection::isFavorite, &Connection::requiresTouchID,
         &Connection::dockerContainer, &Connection::fileBookmark, &Connection::lastConnectedAt, &Connection::createdAt,
         &Connection::managedSnapshot, &Connection::replacedColumns);
    return open;
}

QCoro::Task<> disconnectQuietly(std::shared_ptr<DatabaseEngine> engine)
{
    // A server that has fallen silent may never end what runs. The engine goes on trying by itself.
    constexpr std::chrono::seconds longestWait(5);
    try {
        if (!engine)
            co_return;
        // What they ask for afterwards comes too late.
        const QFuture<void> end = requestFor(RequestOwner::user, [&] { return engine->disconnect(); });
        co_await waitAtMost(end, longestWait, {});
        if (end.isFinished())
            co_await asTask(end);
        else
            logError("ConnectionManager", "The server does not end what runs; the connection is left behind");
    } catch (const Error &error) {
        logError("ConnectionManager", "Failed to disconnect: " + error.message());
    }
}

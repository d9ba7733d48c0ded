/*
 * Turns a request into a connection, looks for a saved one that means the same database, and opens
 * whichever results. Then the project that came along is registered and checked, and opened() is
 * emitted. Errors from any of these steps are thrown up to handle(), which makes them the text of
 * the response. The waits go through awaitFor() with the handler as context.
 */
#include "bridge/CLIConnectionHandler.h"

#include "platform/waiting/Await.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "platform/Log.h"

#include <QFileInfo>

static ConnectionColor colorOf(ConnectionEnvironment environment)
{
    switch (environment) {
    case ConnectionEnvironment::production: return ConnectionColor::red;
    case ConnectionEnvironment::staging: return ConnectionColor::orange;
    case ConnectionEnvironment::development: return ConnectionColor::green;
    case ConnectionEnvironment::local:
    case ConnectionEnvironment::custom: return ConnectionColor::blue;
    }
}

// Only an unknown type is an error. An unknown environment counts as development and an unknown
// SSL mode as prefer. Production alone gets red and demands Touch ID.
static Connection describedConnection(const CLIConnectRequest &request)
{
    const auto type = fromRawValue<DatabaseType>(request.type);
    if (!type)
        throw Error("Unknown database type: " + request.type);
    const auto environment
        = fromRawValue<ConnectionEnvironment>(request.environment).value_or(ConnectionEnvironment::development);
    return {
        .name = request.database,
        .type = *type,
        .host = request.host,
        .port = request.port,
        .user = request.user,
        .database = request.database,
        .filePath = request.filePath,
        .sslMode = fromRawValue<SSLMode>(request.sslMode).value_or(SSLMode::prefer),
        .environment = environment,
        .color = colorOf(environment),
        .requiresTouchID = environment == ConnectionEnvironment::production,
    };
}

// The canonical path resolves symbolic links, so two ways to one file compare equal. For a missing
// file it would be empty, and all missing files would look the same, hence the absolute path.
static QString resolvedFile(const Connection &connection)
{
    const QFileInfo file(expandTilde(connection.filePath.value_or(connection.database)));
    return file.exists() ? file.canonicalFilePath() : file.absoluteFilePath();
}

// describedConnection() sets no SSH configuration, so a saved connection with a tunnel does not
// match a request. Name, environment and SSL mode may differ.
static bool isSameDatabase(const Connection &a, const Connection &b)
{
    // Behind a tunnel "localhost" is another machine.
    if (a.type != b.type || a.sshConfig != b.sshConfig)
        return false;
    if (a.type == DatabaseType::sqlite) // every project has its "db.sqlite3"
        return resolvedFile(a) == resolvedFile(b);
    return a.host == b.host && a.port == b.port && a.database == b.database && a.user == b.user;
}

CLIConnectionHandler::CLIConnectionHandler(ConnectionManager &connectionManager, DriftChecker &drift, QObject *parent)
    : QObject(parent),
      m_connectionManager(connectionManager),
      m_drift(drift)
{
}

/// Without a key ring the password still serves this session.
static QCoro::Task<> storeIfPossible(Connection connection, ConnectOptions options)
{
    try {
        co_await ConnectionSecrets::store(connection, options.secrets, options.asker);
    } catch (const KeychainError &error) {
        logError("CLIConnectionHandler", "Failed to store password: " + error.message());
    }
}

QCoro::Task<CLIConnectResponse> CLIConnectionHandler::handle(CLIConnectRequest request, std::stop_token stop,
                                                             std::shared_ptr<std::weak_ptr<const void>> question)
{
    try {
        const Connection described = describedConnection(request);
        // Kept in a local because the iterator points into it. The match is copied before the
        // first wait, and later steps use only the copy.
        const QList<Connection> saved = m_connectionManager.connections();
        const auto match = std::ranges::find_if(saved, std::bind_front(isSameDatabase, described));
        const bool isNew = match == saved.end();
        // A raised SSL mode stays in this copy for a saved connection, since openSaved() does not
        // call saveConnection(). openNew() does save it.
        Connection connection = isNew ? described : *match;
        // For this session the stricter demand holds, whether it was saved or is made now.
        if (!request.assumesSSLMode.value_or(false))
            connection.sslMode = std::max(connection.sslMode, described.sslMode);
        const Asker brin { "The command brin wants to open “" + connection.name + "”.", stop, question };
        const ConnectOptions options { { request.password }, stop, brin };
        co_await awaitFor(this, isNew ? openNew(connection, options) : openSaved(connection, options));
        // Has to come before projectOf(), which tells whether there is a project to check.
        m_drift.setProject(DriftProject::from(request, connection));
        if (m_drift.projectOf(connection.id)) {
            // The connection may have been closed again while this waited, and then the current
            // schema would be another connection's.
            const bool isStillOpen = m_connectionManager.engineOf<DatabaseEngine>(connection.id) != nullptr;
            // The check is the window's, and outlives `brin`.
            m_drift.startDriftCheck(isStillOpen ? m_connectionManager.currentSchema() : std::nullopt,
                                    { "The command brin has opened this project." });
        }
        emit opened();
        co_return { true };
    } catch (const std::exception &error) {
        co_return { false, errorMessage(error) };
    }
}

/// A project's password may be stale, and the saved one the only key to a file: it is replaced only by one that works.
QCoro::Task<> CLIConnectionHandler::openSaved(Connection connection, ConnectOptions options)
{
    // A failure leaves here as an exception, so the next line is not reached and the stored
    // password stays as it was.
    co_await awaitFor(this, connectTo(connection, options));
    co_await storeIfPossible(connection, options);
}

/// It stays saved also when it cannot be opened.
QCoro::Task<> CLIConnectionHandler::openNew(Connection connection, ConnectOptions options)
{
    // A KeychainError is absorbed inside, and so prevents neither saving nor connecting. Any other
    // error ends this before the connection is saved.
    co_await awaitFor(this, storeIfPossible(connection, options));
    m_connectionManager.saveConnection(connection);
    co_await awaitFor(this, connectTo(connection, options));
}

// A missing password is announced to the window first, and then becomes an ordinary error for the
// response. The announced asker has the request's text but neither its stop token nor its
// question, as those end with the request.
QCoro::Task<> CLIConnectionHandler::connectTo(Connection connection, ConnectOptions options)
{
    try {
        co_await awaitFor(this, m_connectionManager.connect(connection, options));
    } catch (const PasswordNeeded &reason) {
        // The request ends now, but the password still helps.
        emit passwordNeeded(connection, reason, { options.asker.request });
        throw Error(reason.message() + "\nType the password in Brindle's window.");
    }
}

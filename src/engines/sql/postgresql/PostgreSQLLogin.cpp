#include "engines/sql/postgresql/PostgreSQLLogin.h"

#include "engines/sql/ConnectDeadline.h"
#include "engines/sql/LostConnection.h"
#include "engines/sql/OpenLine.h"
#include "engines/sql/postgresql/PostgreSQLDialling.h"
#include "model/UserSettings.h"
#include "model/engine/Login.h"

#include <QRegularExpression>
#include <QtEndian>
#include <poll.h>
#include <sys/socket.h>
#include <thread>

namespace {

/// Whether one of the server's messages asks for the password in plain text. Nothing while the last one is not whole.
std::optional<bool> asksForPlainText(QByteArrayView messages)
{
    constexpr int plainText = 3;
    while (messages.startsWith('R') || messages.startsWith('v')) {
        if (messages.size() < 9)
            return std::nullopt;
        const qint64 length = qFromBigEndian<quint32>(messages.data() + 1);
        const auto request = qFromBigEndian<quint32>(messages.data() + 5);
        if (length < 8 || length > 2000) // libpq gives up on it
            return false;
        if (messages.startsWith('R') && request == plainText)
            return true;
        if (messages.size() <= length)
            return std::nullopt;
        messages = messages.sliced(1 + length);
    }
    return false;
}

bool isOverheard(PGconn *handle)
{
    const char *address = PQhostaddr(handle);
    return !PQsslInUse(handle) && address && *address && leavesThisMachine(address);
}

/// What still waits in the socket.
QByteArray unreadMessages(const PGconn *handle)
{
    QByteArray messages(16384, Qt::Uninitialized);
    const ssize_t size = recv(PQsocket(handle), messages.data(), messages.size(), MSG_PEEK | MSG_DONTWAIT);
    return messages.first(std::max<ssize_t>(0, size));
}

/// libpq would answer at once whatever the server asks for, and only its newer versions can be told not to. So it reads
/// whole messages only, after a look at them.
void refuseToTellOthersThePassword(PGconn *handle, const ConnectDeadline &deadline)
{
    if (!isOverheard(handle))
        return;
    if (PQstatus(handle) == CONNECTION_SSL_STARTUP) {
        // "N" says that there is no TLS, and nothing honest comes with it.
        if (const QByteArray answer = unreadMessages(handle); answer.startsWith('N') && answer.size() > 1)
            throw passwordWithheld();
    }
    while (PQstatus(handle) == CONNECTION_AWAITING_RESPONSE) {
        const auto answer = asksForPlainText(unreadMessages(handle));
        if (answer == true)
            throw passwordWithheld();
        if (answer == false)
            return;
        deadline.throwIfOver();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

/// Whether it is up, or being agreed on.
bool hasTLS(PGconn *handle) { return PQsslInUse(handle) || PQstatus(handle) == CONNECTION_SSL_STARTUP; }

/// Without the beginning of the one that libpq prepares for its next attempt.
QString wholeMessages(const PGconn *handle)
{
    const QString messages = QString::fromUtf8(PQerrorMessage(handle));
    return messages.first(messages.lastIndexOf('\n') + 1);
}

/// Only the verbose message of a refused login holds the server's code; the user gets the usual one.
DatabaseError refusal(QString verboseMessage, bool isTunnelled)
{
    // The port that libpq dialled is the tunnel's own, which the user has never seen.
    static const QRegularExpression dialled("connection to server at .*?, port [0-9]+ failed: ");
    if (isTunnelled)
        verboseMessage.remove(dialled);
    static const QRegularExpression code("(?<=:  )([0-9A-Z]{5}): ");
    static const QRegularExpression location("\nLOCATION:  .*");
    const QString sqlState = code.match(verboseMessage).captured(1);
    verboseMessage.replace("\n\t", "\n"); // libpq indents its hints for a terminal
    return DatabaseError::connectionFailed(verboseMessage.remove(code).remove(location).trimmed(), sqlState);
}

/// The catalogs of older ones lack what the schema is read from.
void requireKnownVersion(const PGconn *handle)
{
    constexpr int oldestVersion = 10;
    if (PQserverVersion(handle) < oldestVersion * 10'000) {
        throw DatabaseError::connectionFailed(
            QString("This server is PostgreSQL %1. Brindle needs version %2 or later.")
                .arg(PQparameterStatus(handle, "server_version"))
                .arg(oldestVersion));
    }
}

PostgreSQLHandle openBy(const ConnectDeadline &deadline, const PostgreSQLLogin &login)
{
    PostgreSQLHandle handle = dialPostgreSQL(login, deadline);
    QString failureWithTLS;
    for (auto progress = PGRES_POLLING_WRITING; progress != PGRES_POLLING_OK;) {
        if (PQstatus(handle.get()) == CONNECTION_BAD) {
            throw refusal(failureWithTLS + QString::fromUtf8(PQerrorMessage(handle.get())),
                          login.certificateHost.has_value());
        }
        deadline.waitFor(PQsocket(handle.get()), progress == PGRES_POLLING_READING ? POLLIN : POLLOUT);
        deadline.throwIfOver();
        if (login.connection.sslMode == SSLMode::prefer)
            refuseToTellOthersThePassword(handle.get(), deadline);
        const bool hadTLS = hasTLS(handle.get());
        progress = PQconnectPoll(handle.get());
        const bool goesOnWithoutTLS = hadTLS && !hasTLS(handle.get()) && PQstatus(handle.get()) != CONNECTION_BAD;
        if (goesOnWithoutTLS && isOverheard(handle.get())) {
            failureWithTLS = wholeMessages(handle.get());
            handle = dialWithoutTLS(handle.get());
            progress = PGRES_POLLING_WRITING;
        }
    }
    requireKnownVersion(handle.get());
    PQsetErrorVerbosity(handle.get(), PQERRORS_DEFAULT);
    watchForLostConnection(PQsocket(handle.get()));
    return handle;
}

}

QMap<QString, QString> PostgreSQLLogin::guardingVariables(PGconn *opened) const
{
    if (connection.sslMode != SSLMode::prefer)
        return {};
    if (PQsslInUse(opened))
        return { { "PGSSLMODE", rawValue(SSLMode::require) } };
    return isOverheard(opened) ? QMap<QString, QString> { { "PGREQUIREAUTH", "!password" } } : QMap<QString, QString>();
}

PostgreSQLHandle PostgreSQLLogin::open(const std::stop_token &stop) const
{
    const std::chrono::seconds limit = userConnectionTimeout().value_or(std::chrono::seconds(10));
    return logIn(connection.id, stop, limit,
                 [=, login = *this] { return openBy(ConnectDeadline(limit, stop), login); });
}

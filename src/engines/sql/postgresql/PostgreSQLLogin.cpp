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

/// libpq would answer at once whatever the server asks for, and only its newer versions can be told not to. So it reads
/// whole messages only, after a look at them while they still wait in the socket.
void refuseToTellOthersThePassword(PGconn *handle, const ConnectDeadline &deadline)
{
    const char *address = PQhostaddr(handle);
    const bool isOverheard = !PQsslInUse(handle) && address && *address && leavesThisMachine(address);
    if (!isOverheard || PQstatus(handle) != CONNECTION_AWAITING_RESPONSE)
        return;
    for (std::array<char, 16384> pending;; std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
        const ssize_t size = recv(PQsocket(handle), pending.data(), pending.size(), MSG_PEEK | MSG_DONTWAIT);
        const auto answer = asksForPlainText({ pending.data(), std::max<ssize_t>(0, size) });
        if (answer == true)
            throw passwordWithheld();
        if (answer == false)
            return;
        deadline.throwIfOver();
    }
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
    // Notices can quote statements, and libpq would write them to the log.
    PQsetNoticeProcessor(handle.get(), [](void *, const char *) { }, nullptr);
    PQsetErrorVerbosity(handle.get(), PQERRORS_VERBOSE);

    auto progress = PQstatus(handle.get()) == CONNECTION_BAD ? PGRES_POLLING_FAILED : PGRES_POLLING_WRITING;
    while (progress != PGRES_POLLING_OK) {
        if (progress == PGRES_POLLING_FAILED)
            throw refusal(QString::fromUtf8(PQerrorMessage(handle.get())), login.certificateHost.has_value());
        deadline.waitFor(PQsocket(handle.get()), progress == PGRES_POLLING_READING ? POLLIN : POLLOUT);
        deadline.throwIfOver();
        if (login.connection.sslMode == SSLMode::prefer)
            refuseToTellOthersThePassword(handle.get(), deadline);
        progress = PQconnectPoll(handle.get());
    }
    requireKnownVersion(handle.get());
    PQsetErrorVerbosity(handle.get(), PQERRORS_DEFAULT);
    watchForLostConnection(PQsocket(handle.get()));
    return handle;
}

}

PostgreSQLHandle PostgreSQLLogin::open(const std::stop_token &stop) const
{
    const std::chrono::seconds limit = userConnectionTimeout().value_or(std::chrono::seconds(10));
    return logIn(connection.id, stop, limit,
                 [=, login = *this] { return openBy(ConnectDeadline(limit, stop), login); });
}

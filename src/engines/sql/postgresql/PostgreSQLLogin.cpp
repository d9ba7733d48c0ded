#include "engines/sql/postgresql/PostgreSQLLogin.h"

#include "engines/sql/ConnectDeadline.h"
#include "engines/sql/LostConnection.h"
#include "engines/sql/OpenLine.h"
#include "model/connection/CertificateAuthorities.h"
#include "model/engine/DatabaseError.h"

#include <QRegularExpression>
#include <poll.h>
#include <sys/socket.h>

namespace {

/// What libpq tries in turn: for each address, the name that the certificate must bear.
struct Candidates {
    QStringList names;
    QStringList addresses;
};

/// libpq's own look-up could not be stopped. The host may be a list, and may name the folder of a socket.
Candidates lookUpCandidates(const PostgreSQLLogin &login, const ConnectDeadline &deadline)
{
    Candidates candidates;
    std::exception_ptr failure;
    for (const QString &host : login.connection.host.split(',')) {
        const bool isSocket = host.isEmpty() || host.startsWith('/') || host.startsWith('@');
        try {
            for (const QString &address : isSocket ? QStringList { "" } : deadline.lookUp(host)) {
                candidates.names << login.certificateHost.value_or(host);
                candidates.addresses << address;
            }
        } catch (const DatabaseError &) {
            failure = std::current_exception();
        }
    }
    if (candidates.names.isEmpty())
        std::rethrow_exception(failure);
    return candidates;
}

PostgreSQLHandle startConnecting(const PostgreSQLLogin &login, const Candidates &candidates)
{
    const Connection &connection = login.connection;
    // An empty value counts as not given.
    const std::pair<const char *, QByteArray> parameters[] {
        { "host", candidates.names.join(',').toUtf8() },
        { "hostaddr", candidates.addresses.join(',').toUtf8() },
        { "port", QByteArray::number(connection.port) },
        { "dbname", connection.database.toUtf8() },
        { "user", connection.user.toUtf8() },
        { "password", login.password.value_or("").toUtf8() },
        { "sslmode", QString(rawValue(connection.sslMode)).toUtf8() },
        { "sslrootcert", systemAuthoritiesIfNeeded(connection.sslMode).toUtf8() },
        { "client_encoding", "UTF8" },
    };
    std::vector<const char *> keys, values;
    for (const auto &[key, value] : parameters) {
        keys.push_back(key);
        values.push_back(value.constData());
    }
    keys.push_back(nullptr);
    values.push_back(nullptr);
    return PostgreSQLHandle(PQconnectStartParams(keys.data(), values.data(), /* expand_dbname */ 0));
}

/// libpq would answer at once whatever the server asks for, and only its newer versions can be told not to. So the
/// request is read while it still waits in the socket.
void refuseToTellOthersThePassword(PGconn *handle)
{
    const char *address = PQhostaddr(handle);
    const bool isOverheard = !PQsslInUse(handle) && address && *address && leavesThisMachine(address);
    if (!isOverheard || PQstatus(handle) != CONNECTION_AWAITING_RESPONSE)
        return;
    constexpr std::string_view requestForPlainText("R\0\0\0\x08\0\0\0\x03", 9);
    char next[requestForPlainText.size()];
    const ssize_t size = recv(PQsocket(handle), next, sizeof next, MSG_PEEK | MSG_DONTWAIT);
    if (size > 0 && std::string_view(next, size) == requestForPlainText)
        throw passwordWithheld();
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

}

PostgreSQLHandle PostgreSQLLogin::open(const ConnectDeadline &deadline) const
{
    PostgreSQLHandle handle = startConnecting(*this, lookUpCandidates(*this, deadline));
    if (!handle)
        throw DatabaseError::connectionFailed("Unknown error");
    // Notices can quote statements, and libpq would write them to the log.
    PQsetNoticeProcessor(handle.get(), [](void *, const char *) { }, nullptr);
    PQsetErrorVerbosity(handle.get(), PQERRORS_VERBOSE);

    auto progress = PQstatus(handle.get()) == CONNECTION_BAD ? PGRES_POLLING_FAILED : PGRES_POLLING_WRITING;
    while (progress != PGRES_POLLING_OK) {
        if (progress == PGRES_POLLING_FAILED)
            throw refusal(QString::fromUtf8(PQerrorMessage(handle.get())), certificateHost.has_value());
        deadline.waitFor(PQsocket(handle.get()), progress == PGRES_POLLING_READING ? POLLIN : POLLOUT);
        deadline.throwIfOver();
        if (connection.sslMode == SSLMode::prefer)
            refuseToTellOthersThePassword(handle.get());
        progress = PQconnectPoll(handle.get());
    }
    PQsetErrorVerbosity(handle.get(), PQERRORS_DEFAULT);
    watchForLostConnection(PQsocket(handle.get()));
    return handle;
}

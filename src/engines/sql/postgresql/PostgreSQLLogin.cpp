#include "engines/sql/postgresql/PostgreSQLLogin.h"

#include "engines/sql/ConnectDeadline.h"
#include "engines/sql/LostConnection.h"
#include "engines/sql/postgresql/PostgreSQLDialling.h"
#include "engines/sql/postgresql/PostgreSQLOpenLine.h"
#include "model/UserSettings.h"
#include "model/engine/Login.h"

#include <QRegularExpression>
#include <QUuid>
#include <poll.h>
#include <thread>

namespace {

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
    QByteArray heard;
    for (auto progress = PGRES_POLLING_WRITING; progress != PGRES_POLLING_OK;) {
        if (PQstatus(handle.get()) == CONNECTION_BAD) {
            throw refusal(failureWithTLS + QString::fromUtf8(PQerrorMessage(handle.get())),
                          login.certificateHost.has_value());
        }
        deadline.waitFor(PQsocket(handle.get()), progress == PGRES_POLLING_READING ? POLLIN : POLLOUT);
        deadline.throwIfOver();
        if (PQstatus(handle.get()) == CONNECTION_AWAITING_RESPONSE && !canReadAnswer(handle.get(), heard)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            continue;
        }
        const bool hadTLS = hasTLS(handle.get());
        const bool mayTellAll = login.connection.sslMode != SSLMode::prefer || !isOverheard(handle.get());
        progress = mayTellAll ? PQconnectPoll(handle.get()) : pollOnOpenLine(handle.get(), deadline);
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

QString PostgreSQLLogin::newSessionName() { return "brindle-" + QUuid::createUuid().toString(QUuid::Id128); }

PostgreSQLHandle PostgreSQLLogin::open(const std::stop_token &stop) const
{
    const std::chrono::seconds limit = userConnectionTimeout().value_or(std::chrono::seconds(10));
    return logIn(stop, limit, [=, login = *this] { return openBy(ConnectDeadline(limit, stop), login); });
}

/*
 * Opens a libpq connection step by step, so that the look-up and the wait for an answer stay under
 * the caller's deadline. The hosts of the list are turned into pairs of name and number, which are
 * tried in turn until one takes the connection. The handle is given back with its login still
 * unfinished. Beginning anew without TLS copies the parameters of an existing handle and goes
 * through the same start.
 */
#include "engines/sql/postgresql/PostgreSQLDialling.h"

#include "model/connection/CertificateAuthorities.h"
#include "model/engine/DatabaseError.h"

namespace {

struct Address {
    /// That the certificate must bear.
    QString name;
    /// Empty where the name is the folder of a socket.
    QString number;
};

/// libpq's own look-up could not be stopped. The host may be a list.
QList<Address> lookUpAddresses(const PostgreSQLLogin &login, const ConnectDeadline &deadline)
{
    QList<Address> addresses;
    std::exception_ptr failure;
    for (const QString &host : login.connection.host.split(',')) {
        // An empty host, or one that begins with / or @, is a socket: it is not looked up and gets
        // an empty number. Of "db1,/tmp" only db1 is looked up.
        const bool isSocket = host.isEmpty() || host.startsWith('/') || host.startsWith('@');
        try {
            for (const QString &number : isSocket ? QStringList { "" } : deadline.lookUp(host))
                addresses.append({ login.certificateHost.value_or(host), number });
        } catch (const DatabaseError &) {
            // A host without an address does not end the search. The failure is thrown only if no
            // host has given any, and then it is the latest one.
            failure = std::current_exception();
        }
    }
    if (addresses.isEmpty())
        std::rethrow_exception(failure);
    return addresses;
}

using Parameters = std::vector<std::pair<const char *, QByteArray>>;

PostgreSQLHandle startConnecting(const Parameters &parameters)
{
    std::vector<const char *> keys, values;
    for (const auto &[key, value] : parameters) {
        keys.push_back(key);
        values.push_back(value.constData());
    }
    // libpq reads both arrays up to a null. The pointers in them belong to the parameters, which
    // have to outlive the call.
    keys.push_back(nullptr);
    values.push_back(nullptr);
    PostgreSQLHandle handle(PQconnectStartParams(keys.data(), values.data(), /* expand_dbname */ 0));
    if (!handle)
        throw DatabaseError::connectionFailed("Unknown error");
    // Notices can quote statements, and libpq would write them to the log.
    PQsetNoticeProcessor(handle.get(), [](void *, const char *) { }, nullptr);
    PQsetErrorVerbosity(handle.get(), PQERRORS_VERBOSE);
    return handle;
}

PostgreSQLHandle startConnecting(const PostgreSQLLogin &login, const Address &address)
{
    const Connection &connection = login.connection;
    // An empty value counts as not given.
    return startConnecting({
        { "host", address.name.toUtf8() },
        { "hostaddr", address.number.toUtf8() },
        { "port", QByteArray::number(connection.port) },
        { "dbname", connection.database.toUtf8() },
        { "user", connection.user.toUtf8() },
        { "password", login.password.value_or("").toUtf8() },
        { "sslmode", QString(rawValue(connection.sslMode)).toUtf8() },
        { "sslrootcert", systemAuthoritiesIfNeeded(connection.sslMode).toUtf8() },
        { "client_encoding", "UTF8" },
        { "application_name", login.sessionName.toUtf8() },
    });
}

}

PostgreSQLHandle dialPostgreSQL(const PostgreSQLLogin &login, const ConnectDeadline &deadline)
{
    const QList<Address> addresses = lookUpAddresses(login, deadline);
    for (qsizetype index = 0;; ++index) {
        PostgreSQLHandle handle = startConnecting(login, addresses[index]);
        const qsizetype left = addresses.size() - index;
        // A refused connection makes the socket writable too, so it takes a step of the poll to
        // tell a refusal from an answer. With three addresses, left goes 3, 2, 1.
        const bool isAnswered = PQstatus(handle.get()) != CONNECTION_BAD
            && deadline.waitFor(PQsocket(handle.get()), POLLOUT, left)
            && PQconnectPoll(handle.get()) != PGRES_POLLING_FAILED;
        deadline.throwIfOver();
        // The last address is given back even if it has failed, so the caller has to look at the
        // handle's status.
        if (isAnswered || left == 1)
            return handle;
    }
}

PostgreSQLHandle dialWithoutTLS(PGconn *handle)
{
    const std::unique_ptr<PQconninfoOption, decltype(&PQconninfoFree)> options(PQconninfo(handle), PQconninfoFree);
    if (!options)
        throw std::bad_alloc();
    Parameters parameters;
    for (const PQconninfoOption *option = options.get(); option->keyword; ++option) {
        const QByteArrayView key = option->keyword;
        QByteArray value = option->val;
        if (key == "sslmode" || key == "gssencmode")
            value = "disable";
        else if (key == "require_auth" && value.isEmpty()) // only libpq 16 and later have it
            value = "!password";
        parameters.emplace_back(option->keyword, value);
    }
    return startConnecting(parameters);
}

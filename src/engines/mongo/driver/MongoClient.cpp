#include "engines/mongo/driver/MongoClient.h"

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "engines/mongo/driver/MongoStream.h"
#include "model/engine/DatabaseError.h"
#include "platform/Log.h"

#include <QScopeGuard>
#include <QScopedValueRollback>
#include <mutex>
#include <span>

using namespace std::chrono;

namespace {

using URI = MongoHandle<mongoc_uri_t, mongoc_uri_destroy>;

constexpr milliseconds killLimit = 5s;
constexpr milliseconds farewellLimit = 1s;

/// The driver's complaints about a URI quote pieces of it, which in a malformed one may be the password.
thread_local bool isParsingURI = false;

void writeDriverLog(mongoc_log_level_t level, const char *, const char *message, void *)
{
    if (isParsingURI)
        return;
    if (level <= MONGOC_LOG_LEVEL_CRITICAL)
        logError("MongoEngine", message);
    else if (level <= MONGOC_LOG_LEVEL_INFO)
        logInfo("MongoEngine", message);
}

void initializeDriver()
{
    static std::once_flag once;
    std::call_once(once, [] {
        mongoc_log_set_handler(writeDriverLog, nullptr);
        mongoc_init();
    });
}

URI parseURI(const MongoTarget &target)
{
    initializeDriver();
    const QScopedValueRollback parsing(isParsingURI, true);
    URI uri(mongoc_uri_new(target.uri.toUtf8()));
    if (!uri)
        throw DatabaseError::connectionFailed("mongoc_client_new returned nil");

    for (const char *limit : { MONGOC_URI_CONNECTTIMEOUTMS, MONGOC_URI_SERVERSELECTIONTIMEOUTMS }) {
        if (target.connectTimeout > 0s && !mongoc_uri_has_option(uri.get(), limit)) {
            const milliseconds timeout = std::min<seconds>(*target.connectTimeout, 24h);
            mongoc_uri_set_option_as_int32(uri.get(), limit, int32_t(timeout.count()));
        }
    }
    // By itself the driver gives up a query after five minutes, and then sends it once more.
    if (!mongoc_uri_has_option(uri.get(), MONGOC_URI_SOCKETTIMEOUTMS))
        mongoc_uri_set_option_as_int32(uri.get(), MONGOC_URI_SOCKETTIMEOUTMS, std::numeric_limits<int32_t>::max());
    mongoc_uri_set_compressors(uri.get(), nullptr); // MongoReplyGuard must read the replies
    if (target.tunnelPort) {
        if (mongoc_uri_get_srv_hostname(uri.get()) || mongoc_uri_get_hosts(uri.get())->next)
            throw DatabaseError::connectionFailed("An SSH tunnel leads to one server. Name one host and turn SRV off.");
        mongoc_uri_set_option_as_bool(uri.get(), MONGOC_URI_DIRECTCONNECTION, true);
    }
    return uri;
}

/// The servers that hold or route data, as far as the client has met them.
QList<uint32_t> knownServers(mongoc_client_t *client)
{
    static const QByteArrayList workingTypes { "Standalone", "Mongos", "RSPrimary", "RSSecondary", "LoadBalancer" };
    size_t count = 0;
    mongoc_server_description_t **servers = mongoc_client_get_server_descriptions(client, &count);
    QList<uint32_t> ids;
    for (const mongoc_server_description_t *server : std::span(servers, count)) {
        if (workingTypes.contains(mongoc_server_description_type(server)))
            ids.append(mongoc_server_description_id(server));
    }
    mongoc_server_descriptions_destroy_all(servers, count);
    return ids;
}

}

std::pair<QString, int> tunnelDestination(const QString &uri)
{
    const URI parsed = parseURI({ .uri = uri, .tunnelPort = 0 });
    const mongoc_host_list_t *server = mongoc_uri_get_hosts(parsed.get());
    return { server->host, server->port };
}

milliseconds connectLimit(const MongoTarget &target)
{
    const URI uri = parseURI(target);
    const auto option = [&uri](const char *name) { return mongoc_uri_get_option_as_int32(uri.get(), name, 0); };
    const milliseconds named(
        std::max(option(MONGOC_URI_CONNECTTIMEOUTMS), option(MONGOC_URI_SERVERSELECTIONTIMEOUTMS)));
    return named > 0ms ? named : milliseconds(MONGOC_DEFAULT_CONNECTTIMEOUTMS);
}

MongoClient::~MongoClient()
{
    // The driver says goodbye to the server, and would wait five minutes for one that no longer answers.
    if (m_client)
        mongoc_client_set_sockettimeoutms(m_client.get(), farewellLimit.count());
}

mongoc_client_t *MongoClient::raw()
{
    if (m_client)
        return m_client.get();
    bson_error_t error;
    m_client.reset(mongoc_client_new_from_uri_with_error(parseURI(m_target).get(), &error));
    if (!m_client)
        throw DatabaseError::connectionFailed(QString("mongoc_client_new returned nil: ") + error.message);
    useOwnStreams(m_client.get(), m_target.tunnelPort);
    return m_client.get();
}

void MongoClient::ping()
{
    // A query may take any time; a sign of life may not.
    const auto limitAnswers = [this](int64_t limit) { mongoc_client_set_sockettimeoutms(raw(), int32_t(limit)); };
    const int32_t usualLimit
        = mongoc_uri_get_option_as_int32(mongoc_client_get_uri(raw()), MONGOC_URI_SOCKETTIMEOUTMS, 0);
    limitAnswers(std::min<int64_t>(usualLimit, connectLimit(m_target).count()));
    const auto restore = qScopeGuard([&] { limitAnswers(usualLimit); });
    const MongoBSONDocument command(BCON_NEW("ping", BCON_INT32(1)));
    bson_error_t error;
    if (!mongoc_client_command_simple(raw(), "admin", command.raw(), nullptr, nullptr, &error))
        throw DatabaseError::connectionFailed(QString("MongoDB ping failed: ") + error.message);
}

void MongoClient::killSession(const bson_t *sessionID)
{
    mongoc_client_set_sockettimeoutms(raw(), killLimit.count());
    const MongoHandle<mongoc_read_prefs_t, mongoc_read_prefs_destroy> anyMember(
        mongoc_read_prefs_new(MONGOC_READ_NEAREST));
    bson_error_t error;
    const MongoHandle<mongoc_server_description_t, mongoc_server_description_destroy> reachable(
        mongoc_client_select_server(raw(), false, anyMember.get(), &error));
    bool isDelivered = reachable != nullptr;

    // A member of a replica set ends only its own work, and a read preference may have led to any of them.
    const MongoBSONDocument command(BCON_NEW("killSessions", "[", BCON_DOCUMENT(sessionID), "]"));
    for (const uint32_t server : knownServers(raw())) {
        isDelivered &= mongoc_client_command_simple_with_server_id(raw(), "admin", command.raw(), anyMember.get(),
                                                                   server, nullptr, &error);
    }
    if (!isDelivered)
        throw DatabaseError::queryFailed(QString("killSessions: ") + error.message);
}

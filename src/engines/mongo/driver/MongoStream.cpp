#include "engines/mongo/driver/MongoStream.h"

#include "engines/mongo/driver/MongoClient.h"
#include "engines/mongo/driver/MongoReplyGuard.h"

#include <QDeadlineTimer>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/un.h>
#include <tuple>

namespace {

using Socket = MongoHandle<mongoc_socket_t, mongoc_socket_destroy>;
using Stream = MongoHandle<mongoc_stream_t, mongoc_stream_destroy>;

/// With a deadline the socket is connected, or nothing is given. Without one it only begins to connect.
Socket connectSocket(const sockaddr *address, socklen_t size, int64_t deadline)
{
    Socket socket(mongoc_socket_new(address->sa_family, SOCK_STREAM, 0));
    // By itself the system waits a quarter of an hour for a server that has gone out of reach.
    constexpr int millisecondsOfSilence = 60'000;
    if (socket && address->sa_family != AF_UNIX)
        mongoc_socket_setsockopt(socket.get(), IPPROTO_TCP, TCP_USER_TIMEOUT, &millisecondsOfSilence,
                                 sizeof millisecondsOfSilence);
    const bool isConnected = socket && mongoc_socket_connect(socket.get(), address, size, deadline) == 0;
    return isConnected || deadline == 0 ? std::move(socket) : nullptr;
}

Socket connectToTunnel(int port, int64_t deadline)
{
    const sockaddr_in address { AF_INET, htons(uint16_t(port)), { htonl(INADDR_LOOPBACK) }, {} };
    return connectSocket(reinterpret_cast<const sockaddr *>(&address), sizeof address, deadline);
}

Socket connectToFile(const char *path, int64_t deadline)
{
    sockaddr_un address { AF_UNIX, {} };
    if (qstrlen(path) >= sizeof address.sun_path)
        return {};
    qstrcpy(address.sun_path, path);
    return connectSocket(reinterpret_cast<const sockaddr *>(&address), sizeof address, deadline);
}

/// The first that connects, or the last that has not failed yet.
Socket winnerOf(std::vector<Socket> rivals, QDeadlineTimer deadline)
{
    while (rivals.size() > 1 && !deadline.hasExpired()) {
        std::vector<mongoc_socket_poll_t> states;
        for (const Socket &rival : rivals)
            states.push_back({ rival.get(), POLLOUT, 0 });
        mongoc_socket_poll(states.data(), states.size(), int32_t(deadline.remainingTime()));
        std::vector<Socket> left;
        for (size_t index = 0; index < rivals.size(); ++index) {
            const int events = states[index].revents;
            if (events == POLLOUT)
                return std::move(rivals[index]);
            if (events == 0)
                left.push_back(std::move(rivals[index]));
        }
        rivals = std::move(left);
    }
    return rivals.size() == 1 ? std::move(rivals.front()) : nullptr;
}

/// A lone address is not waited for: the driver connects to the members of a replica set side by side.
Socket connectToHost(const mongoc_host_list_t *host, int32_t timeout, const char *&failure)
{
    const addrinfo wanted { .ai_family = host->family, .ai_socktype = SOCK_STREAM };
    addrinfo *found = nullptr;
    if (getaddrinfo(host->host, QByteArray::number(host->port), &wanted, &found) != 0) {
        failure = "Failed to resolve";
        return {};
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(found, freeaddrinfo);
    std::vector<Socket> rivals;
    for (const addrinfo *address = found; address; address = address->ai_next) {
        if (Socket socket = connectSocket(address->ai_addr, address->ai_addrlen, 0))
            rivals.push_back(std::move(socket));
    }
    return winnerOf(std::move(rivals), QDeadlineTimer(timeout));
}

/// What the driver's own streams get from a URI.
class TLSOptions {
public:
    explicit TLSOptions(const mongoc_uri_t *uri)
    {
        const auto text = [uri](const char *option) { return mongoc_uri_get_option_as_utf8(uri, option, nullptr); };
        const auto isSet = [uri](const char *option, bool fallback = false) {
            return mongoc_uri_get_option_as_bool(uri, option, fallback);
        };
        const bool isInsecure = isSet(MONGOC_URI_TLSINSECURE);
        m_options.pem_file = text(MONGOC_URI_TLSCERTIFICATEKEYFILE);
        m_options.pem_pwd = text(MONGOC_URI_TLSCERTIFICATEKEYFILEPASSWORD);
        m_options.ca_file = text(MONGOC_URI_TLSCAFILE);
        m_options.weak_cert_validation = isSet(MONGOC_URI_TLSALLOWINVALIDCERTIFICATES, isInsecure);
        m_options.allow_invalid_hostname = isSet(MONGOC_URI_TLSALLOWINVALIDHOSTNAMES, isInsecure);
        m_options.internal = &m_waivers;
        m_waivers
            = { isSet(MONGOC_URI_TLSDISABLECERTIFICATEREVOCATIONCHECK), isSet(MONGOC_URI_TLSDISABLEOCSPENDPOINTCHECK) };
    }
    TLSOptions(const TLSOptions &) = delete;
    TLSOptions &operator=(const TLSOptions &) = delete;

    mongoc_ssl_opt_t *get() { return &m_options; }

private:
    /// The driver's header leaves this record open. Its line 1.30, the last with this interface, reads it so.
    struct RevocationWaivers {
        bool isCheckDisabled;
        bool isEndpointCheckDisabled;
    };

    mongoc_ssl_opt_t m_options {};
    RevocationWaivers m_waivers {};
};

mongoc_stream_t *openStream(const mongoc_uri_t *uri, const mongoc_host_list_t *host, void *tunnelPort,
                            bson_error_t *error)
{
    const int32_t timeout
        = mongoc_uri_get_option_as_int32(uri, MONGOC_URI_CONNECTTIMEOUTMS, MONGOC_DEFAULT_CONNECTTIMEOUTMS);
    const int64_t deadline = bson_get_monotonic_time() + 1000 * int64_t(timeout);
    const std::optional<int> port = *static_cast<std::optional<int> *>(tunnelPort);
    const char *failure = port ? "The SSH tunnel is closed, so there is no way to" : "Failed to connect to";
    Socket socket = port          ? connectToTunnel(*port, deadline)
        : host->family == AF_UNIX ? connectToFile(host->host, deadline)
                                  : connectToHost(host, timeout, failure);
    if (!socket) {
        bson_set_error(error, MONGOC_ERROR_STREAM, MONGOC_ERROR_STREAM_CONNECT, "%s %s", failure, host->host_and_port);
        return nullptr;
    }
    Stream stream(mongoc_stream_socket_new(socket.release()));
    if (mongoc_uri_get_tls(uri)) {
        Stream secure(mongoc_stream_tls_new_with_hostname(stream.get(), host->host, TLSOptions(uri).get(), true));
        if (!secure) {
            bson_set_error(error, MONGOC_ERROR_STREAM, MONGOC_ERROR_STREAM_SOCKET, "Could not set up TLS");
            return nullptr;
        }
        std::ignore = stream.release(); // `secure` owns it now
        stream = std::move(secure);
    }
    return guardReplies(stream.release());
}

}

void useOwnStreams(mongoc_client_t *client, std::optional<int> &tunnelPort)
{
    mongoc_client_set_stream_initiator(client, openStream, &tunnelPort);
    // The driver forgets with this that it has to negotiate TLS, unless it is told again.
    if (const mongoc_uri_t *uri = mongoc_client_get_uri(client); mongoc_uri_get_tls(uri))
        mongoc_client_set_ssl_opts(client, TLSOptions(uri).get());
}

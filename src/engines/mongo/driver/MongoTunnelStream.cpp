#include "engines/mongo/driver/MongoTunnelStream.h"

#include "engines/mongo/driver/MongoClient.h"

#include <netinet/in.h>
#include <tuple>

namespace {

using Stream = MongoHandle<mongoc_stream_t, mongoc_stream_destroy>;

Stream connectToLoopback(int port, int32_t timeoutMilliseconds, bson_error_t *error)
{
    MongoHandle<mongoc_socket_t, mongoc_socket_destroy> socket(mongoc_socket_new(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in address { AF_INET, htons(uint16_t(port)), { htonl(INADDR_LOOPBACK) } };
    const int64_t deadline = bson_get_monotonic_time() + 1000 * int64_t(timeoutMilliseconds);
    if (socket
        && mongoc_socket_connect(socket.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address, deadline)
            == 0)
        return Stream(mongoc_stream_socket_new(socket.release()));
    bson_set_error(error, MONGOC_ERROR_STREAM, MONGOC_ERROR_STREAM_CONNECT, "The SSH tunnel is closed");
    return {};
}

mongoc_ssl_opt_t tlsOptions(const mongoc_uri_t *uri)
{
    const auto text = [uri](const char *option) { return mongoc_uri_get_option_as_utf8(uri, option, nullptr); };
    const auto isWaived = [uri](const char *option) {
        return mongoc_uri_get_option_as_bool(uri, option,
                                             mongoc_uri_get_option_as_bool(uri, MONGOC_URI_TLSINSECURE, false));
    };
    return { .pem_file = text(MONGOC_URI_TLSCERTIFICATEKEYFILE),
             .pem_pwd = text(MONGOC_URI_TLSCERTIFICATEKEYFILEPASSWORD),
             .ca_file = text(MONGOC_URI_TLSCAFILE),
             .weak_cert_validation = isWaived(MONGOC_URI_TLSALLOWINVALIDCERTIFICATES),
             .allow_invalid_hostname = isWaived(MONGOC_URI_TLSALLOWINVALIDHOSTNAMES) };
}

}

mongoc_stream_t *openTunnelStream(const mongoc_uri_t *uri, const mongoc_host_list_t *host, void *tunnelPort,
                                  bson_error_t *error)
{
    const int32_t timeout
        = mongoc_uri_get_option_as_int32(uri, MONGOC_URI_CONNECTTIMEOUTMS, MONGOC_DEFAULT_CONNECTTIMEOUTMS);
    Stream plain = connectToLoopback(*static_cast<int *>(tunnelPort), timeout, error);
    if (!plain || !mongoc_uri_get_tls(uri))
        return plain.release();

    mongoc_ssl_opt_t options = tlsOptions(uri);
    Stream secure(mongoc_stream_tls_new_with_hostname(plain.get(), host->host, &options, true));
    if (!secure) {
        bson_set_error(error, MONGOC_ERROR_STREAM, MONGOC_ERROR_STREAM_SOCKET, "Could not set up TLS");
        return nullptr;
    }
    std::ignore = plain.release(); // `secure` owns it now
    return mongoc_stream_tls_handshake_block(secure.get(), host->host, timeout, error) ? secure.release() : nullptr;
}

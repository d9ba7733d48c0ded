#pragma once

#include <mongoc/mongoc.h>

/// A stream initiator for the driver that connects to 127.0.0.1, whatever the URI says; `tunnelPort` points to an int.
/// The server's certificate is still checked against the URI's host.
mongoc_stream_t *openTunnelStream(const mongoc_uri_t *uri, const mongoc_host_list_t *host, void *tunnelPort,
                                  bson_error_t *error);

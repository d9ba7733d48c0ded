#pragma once

#include <mongoc/mongoc.h>
#include <optional>

/// From now on the client's connections guard it against damaged replies. With a tunnel they lead to that port of
/// 127.0.0.1, whatever the URI says, while the server's certificate is still checked against the URI's host. `tunnelPort`
/// must outlive the client.
void useOwnStreams(mongoc_client_t *client, std::optional<int> &tunnelPort);

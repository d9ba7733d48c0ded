#pragma once

#include <mongoc/mongoc.h>

/// Takes over a stream to a server. The driver ends the program over a document that is not sound BSON, so in place of
/// a reply that holds one it reads a reply that says so. The same for a login that would never end.
mongoc_stream_t *guardReplies(mongoc_stream_t *owned);

#pragma once

#include <bson/bson.h>
#include <string>

// Extended JSON of sound BSON, in UTF-8 and on one line. Always the canonical form: the relaxed one gives up the types of
// numbers, and with them the last digits of large ones in most programs that read it. Unlike the driver's own text it has
// the shortest digits that read back as the same double, and invalid UTF-8 costs a replacement character and not the
// whole document.

std::string extendedJSON(const bson_t *document);
/// The value on which the iterator stands.
std::string extendedJSON(const bson_iter_t &element);

#pragma once

#include "model/connection/Connection.h"

/// The URI of a connection; nothing when it names no host. It holds the password: never log or show it.
std::optional<QString> buildURI(const Connection &connection, const std::optional<QString> &password);

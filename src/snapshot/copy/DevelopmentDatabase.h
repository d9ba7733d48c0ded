#pragma once

#include "model/connection/Connection.h"

/// Snapshots are written only into these.
inline bool isDevelopmentDatabase(const Connection &connection)
{
    return connection.environment == ConnectionEnvironment::development
        || connection.environment == ConnectionEnvironment::local;
}

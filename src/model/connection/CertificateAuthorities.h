#pragma once

#include "model/connection/Connection.h"

#include <QDir>

inline constexpr char systemAuthoritiesFile[] = "/etc/ssl/certs/ca-certificates.crt";

/// libpq knows only the user's own list of authorities, and fails every check when there is none.
inline QString systemAuthoritiesIfNeeded(SSLMode mode)
{
    const bool verifies = mode == SSLMode::verifyCa || mode == SSLMode::verifyFull;
    const bool hasOwn = !qEnvironmentVariableIsEmpty("PGSSLROOTCERT") || QDir::home().exists(".postgresql/root.crt");
    return verifies && !hasOwn ? systemAuthoritiesFile : "";
}

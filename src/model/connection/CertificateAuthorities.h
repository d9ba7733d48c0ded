#pragma once

#include "model/connection/Connection.h"

#include <QDir>

inline constexpr char systemAuthoritiesFile[] = "/etc/ssl/certs/ca-certificates.crt";

inline constexpr char howToTrustCertificate[]
    = "Add it, or that of who signed it, to the system's authorities, or to a file that the variable "
      "SSL_CERT_FILE names when Brindle starts.";

/// libpq knows only the user's own list of authorities, and fails every check when there is none.
inline QString systemAuthoritiesIfNeeded(SSLMode mode)
{
    const bool verifies = mode == SSLMode::verifyCa || mode == SSLMode::verifyFull;
    const bool hasOwn = !qEnvironmentVariableIsEmpty("PGSSLROOTCERT") || QDir::home().exists(".postgresql/root.crt");
    return verifies && !hasOwn ? systemAuthoritiesFile : "";
}

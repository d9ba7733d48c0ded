/*
 * Hands a connection to libpq's command-line tools as environment variables; without a password,
 * PGPASSWORD is left out.
 */
#include "model/connection/PostgreSQLVariables.h"

#include "model/connection/CertificateAuthorities.h"

QMap<QString, QString> postgreSQLVariables(const Connection &connection, const std::optional<QString> &password)
{
    QMap<QString, QString> variables { { "PGHOST", connection.host },
                                       { "PGPORT", QString::number(connection.port) },
                                       { "PGUSER", connection.user },
                                       { "PGDATABASE", connection.database },
                                       { "PGSSLMODE", rawValue(connection.sslMode) } };
    if (password)
        variables["PGPASSWORD"] = *password;
    // At most one of the two is set, as systemAuthoritiesIfNeeded returns nothing when
    // PGSSLROOTCERT has a value. A file that the user named is thus passed on in every SSL mode.
    for (const QString &authorities :
         { qEnvironmentVariable("PGSSLROOTCERT"), systemAuthoritiesIfNeeded(connection.sslMode) }) {
        if (!authorities.isEmpty())
            variables["PGSSLROOTCERT"] = authorities;
    }
    return variables;
}

#pragma once

#include "model/connection/Connection.h"

/// Whether a parameter of a URL or a configuration chooses the SSL mode and nothing else, whatever it says.
bool namesSSLMode(const QString &parameter);

/// The SSL mode that a parameter chooses, in the spelling of PostgreSQL, of MySQL or of their drivers: "sslmode=require",
/// "ssl-mode=REQUIRED", "ssl=true". Nothing for any other parameter or value.
std::optional<SSLMode> chosenSSLMode(const QString &parameter, const QString &value);

/// What stands behind the "?" of a PostgreSQL or MySQL URL.
struct ServerURLParameters {
    /// Nothing when no parameter names it.
    std::optional<SSLMode> sslMode;
    /// The parameter that asks for an SSL mode which does not exist.
    QString withWrongSSLMode;
    QStringList unused;

    explicit ServerURLParameters(const QString &query);
};

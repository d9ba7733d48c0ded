#pragma once

#include <QString>

/// Certificates for the run's servers, made once for the run. All files are PEM and readable by everyone; a server
/// that minds takes a copy.
namespace Certificates {

enum class Kind {
    good,      ///< signed by the authority, for "localhost", 127.0.0.1 and "database.test"
    wrongName, ///< signed by the authority, for "elsewhere.test"
    untrusted, ///< the names of the good one, but signed by itself
};

QString authority();
QString certificate(Kind kind);
QString key(Kind kind);

}

#pragma once

#include "engines/sql/ConnectDeadline.h"
#include "engines/sql/mysql/MySQLLogin.h"

/// The server at which the user may log in.
struct TrustedMySQLServer {
    QString address;
    /// The SHA-1 of its certificate in hexadecimal; nothing when the connection stays plain.
    std::optional<QByteArray> fingerprint;
    /// Whether others may listen on the line, or answer in the server's place, without the user having chosen so.
    bool isOverheard = false;
};

/// Judges a server as the login's TLS mode says, on a connection that ends before anyone logs in. Throws DatabaseError.
///
/// The client library cannot do this: it checks no chain without the name, knows no name but the one it dials, and
/// goes on in plain text when a server offers no TLS. Given a fingerprint, it refuses plain text and any other
/// certificate.
TrustedMySQLServer checkMySQLServer(const MySQLLogin &login, const ConnectDeadline &deadline);

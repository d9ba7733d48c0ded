#pragma once

#include "model/engine/DatabaseError.h"

#include <QHostAddress>

/// Whether others may listen between this machine and the address. A tunnel, too, begins on this machine.
inline bool leavesThisMachine(const QString &address) { return !QHostAddress(address).isLoopback(); }

/// The same for a host as the user saves it, which may be the folder of a socket.
inline bool leadsElsewhere(const QString &host)
{
    const bool isSocket = host.isEmpty() || host.startsWith('/') || host.startsWith('@');
    return !isSocket && host.toLower() != "localhost" && leavesThisMachine(host);
}

inline DatabaseError passwordWithheld()
{
    return DatabaseError::connectionFailed(
        "The server asks for the password in a way that lets others on the line read it, so it was not sent. "
        "Turn on TLS in the server, or connect through an SSH tunnel. The SSL mode \"disable\" sends it anyway.");
}

inline DatabaseError tlsNotOffered()
{
    return DatabaseError::connectionFailed("The server does not offer TLS, which this connection requires.");
}

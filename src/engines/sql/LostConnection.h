#pragma once

/// Lets the system notice within a minute that the server is out of reach, as after a change of network. Left alone it
/// waits a quarter of an hour for an answer, or hours. The probes also keep routers from forgetting an idle connection.
void watchForLostConnection(int socket);

/// Throws `connectionFailed` when there is no socket, or its peer has closed it or is out of reach. It neither reads nor
/// waits.
void throwIfHungUp(int socket);

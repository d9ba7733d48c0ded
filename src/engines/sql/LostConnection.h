#pragma once

#include "model/engine/DatabaseError.h"

#include <thread>

/// Lets the system notice within a minute that the server is out of reach, as after a change of network. Left alone it
/// waits a quarter of an hour for an answer, or hours. The probes also keep routers from forgetting an idle connection.
void watchForLostConnection(int socket);

/// When there is no socket, or its peer has closed it or is out of reach. It neither reads nor waits.
bool hasHungUp(int socket);
/// Throws `connectionFailed`.
void throwIfHungUp(int socket);

/// For the attempt to end what runs on a connection: reports when that is gone, and the attempt of no use.
class StopWhenHungUp {
public:
    explicit StopWhenHungUp(int socket);
    std::stop_token token() const { return m_gone.get_token(); }

private:
    std::stop_source m_gone;
    std::jthread m_watch;
};

/// For whatever ends in a COMMIT, or may. If the connection breaks before the server has answered, the changes may be
/// saved or not, and `connectionLost` would read as if they were not: it becomes `outcomeUnknown`, unless nothing was
/// sent any more or `maySave()` is false.
template <typename Connection, typename Work, typename MaySave>
std::invoke_result_t<Work> reportingUnknownOutcome(const Connection &connection, Work work, MaySave maySave)
{
    const bool wasGone = hasHungUp(connection.socket());
    try {
        return work();
    } catch (const DatabaseError &error) {
        if (error.kind() != DatabaseError::Kind::connectionLost)
            throw;
        if (wasGone || !maySave())
            throw;
        throw DatabaseError::outcomeUnknown();
    }
}

#include "engines/sql/ConnectDeadline.h"

#include "model/engine/DatabaseError.h"

#include <poll.h>

bool ConnectDeadline::waitFor(int socket, short event) const
{
    constexpr int millisecondsBetweenLooks = 50;
    pollfd request { .fd = socket, .events = event };
    while (!m_stop.stop_requested() && !m_timer.hasExpired()) {
        if (poll(&request, 1, millisecondsBetweenLooks) > 0)
            return true;
    }
    return false;
}

void ConnectDeadline::throwIfOver() const
{
    if (m_stop.stop_requested())
        throw DatabaseError::queryCancelled();
    if (m_timer.hasExpired())
        throw DatabaseError::connectionFailed("The connection attempt timed out.");
}

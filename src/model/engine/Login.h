#pragma once

#include "model/engine/EngineQueue.h"
#include "platform/waiting/AbandonableCall.h"

#include <QUuid>

// Some logins are proved with a key that takes as long to compute as the server says: an hour, if it says so. No client
// library can be stopped while it computes.

/// Throws DatabaseError while the computation that `leaveLogin` has left behind for this connection still runs, so that
/// each further attempt doesn't add one.
void requireNoLoginLeft(const QUuid &connection);
/// Nobody waits for it any more: it gets only the time that nothing else needs.
void leaveLogin(const QUuid &connection, const AbandonableCall &login);

/// Gives what `login` returns or throws. Ends also while that is blocked, with a stop or some time after the limit, which
/// the login itself should notice first and can say more about. It must own all that it touches.
template <typename Login>
auto logIn(const QUuid &connection, const std::stop_token &stop, std::chrono::milliseconds limit, Login login)
{
    requireNoLoginLeft(connection);
    const QDeadlineTimer deadline(limit + std::chrono::seconds(2));
    auto [run, future] = packageJob(std::move(login));
    AbandonableCall call(std::move(run));
    constexpr std::chrono::milliseconds momentToClose(200);
    if (!call.waitFor(deadline, stop) && !call.waitFor(momentToClose)) {
        leaveLogin(connection, call);
        EngineQueue::throwIfCancelled(stop);
        throw DatabaseError::connectionFailed("The connection attempt timed out.");
    }
    return future.takeResult();
}

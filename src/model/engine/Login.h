#pragma once

#include "model/engine/EngineQueue.h"
#include "platform/waiting/AbandonableCall.h"

/// What a server says to a login by SCRAM names how often the password is to be hashed: a billion times, if it likes, and
/// no client library can be stopped meanwhile. So an engine looks at it before its library does.
bool asksForEndlessHashing(const QByteArray &challenge);
inline constexpr char hashingRefused[]
    = "The server asks for the password to be hashed so often that the login would take minutes.";

/// Gives what `login` returns or throws. Ends also while that is blocked, with a stop or some time after the limit, which
/// the login itself should notice first and can say more about. It must own all that it touches.
template <typename Login> auto logIn(const std::stop_token &stop, std::chrono::milliseconds limit, Login login)
{
    const QDeadlineTimer deadline(limit + std::chrono::seconds(2));
    auto [run, future] = packageJob(std::move(login));
    AbandonableCall call(std::move(run));
    constexpr std::chrono::milliseconds momentToClose(200);
    if (!call.waitFor(deadline, stop) && !call.waitFor(momentToClose)) {
        EngineQueue::throwIfCancelled(stop);
        throw DatabaseError::connectionFailed("The connection attempt timed out.");
    }
    return future.takeResult();
}

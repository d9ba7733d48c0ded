#pragma once

#include <utility>

/// For whom a request to an engine is made. The user waits for no agent: their request stops those of agents, which fail
/// with the reason.
enum class RequestOwner { user, program, agent };

/// Of the requests that this thread makes.
inline thread_local RequestOwner requestOwner = RequestOwner::user;

/// Makes a request that is not the user's.
template <typename Request> auto requestFor(RequestOwner owner, Request request)
{
    struct Mark {
        ~Mark() { requestOwner = previous; }
        RequestOwner previous;
    };
    const Mark mark { std::exchange(requestOwner, owner) };
    return request();
}

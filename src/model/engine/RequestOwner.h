#pragma once

#include <QFuture>
#include <utility>

/// For whom a request to an engine is made. The user waits for no agent: their request stops those of agents, which fail
/// with the reason. It also passes what the program is still to read by itself, which ends nobody's work.
enum class RequestOwner {
    user,
    /// For what opens a transaction, and so passes nothing: all that would be read inside it.
    userInTurn,
    /// For what they look at, such as a page of a table: the next one takes its place without a word from them.
    view,
    program,
    agent,
};

/// Of the requests that this thread makes, and of the one that an engine's queue carries out on it.
inline thread_local RequestOwner requestOwner = RequestOwner::program;

/// A statement of theirs, which only they stop.
inline bool isUsersStatement(RequestOwner owner)
{
    return owner == RequestOwner::user || owner == RequestOwner::userInTurn;
}

/// Makes a request that is not the program's own. It is one future and no coroutine, which would make its later requests
/// without the mark.
template <typename Request> auto requestFor(RequestOwner owner, Request request)
{
    struct Mark {
        ~Mark() { requestOwner = previous; }
        RequestOwner previous;
    };
    const Mark mark { std::exchange(requestOwner, owner) };
    const QFuture answer = request();
    return answer;
}

#pragma once

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "model/engine/RequestOwner.h"
#include "platform/Log.h"
#include "platform/waiting/SerialQueue.h"

// Planning and copying are plain code that waits for the engines, on a thread that has nothing else to do.

/// The thread ends with the job. `owner` is that of its requests, else the one of the caller's. A stop of the user's own also
/// ends the wait for a server that is out of reach, so it needs sessions that nobody else uses.
template <typename Job> auto runOnOwnQueue(Job job, RequestOwner owner = requestOwner)
{
    const auto queue = std::make_shared<SerialQueue>("brindle.snapshot");
    return queue->run([queue, owner, job = std::move(job)] {
        requestOwner = owner;
        return job();
    });
}

/// Gives the answer or rethrows the failure. Never on the main thread.
template <typename T> T blockFor(QFuture<T> future)
{
    future.waitForFinished();
    if constexpr (!std::is_void_v<T>)
        return future.result();
}

/// Undoes what has not been committed when the scope ends, and waits for that.
class RollbackAtEnd {
public:
    explicit RollbackAtEnd(PostgreSQLEngine &engine) : m_engine(engine) { }
    RollbackAtEnd(const RollbackAtEnd &) = delete;
    RollbackAtEnd &operator=(const RollbackAtEnd &) = delete;

    ~RollbackAtEnd()
    {
        try {
            blockFor(m_engine.rollback());
        } catch (const std::exception &error) {
            logError("LocalSnapshot", "Could not roll back: " + errorMessage(error));
        }
    }

private:
    PostgreSQLEngine &m_engine;
};

#pragma once

#include "model/engine/DatabaseEngine.h"
#include "platform/waiting/SerialQueue.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>

/// The queue of one engine, with the rules for order and for stopping that all engines share.
///
/// The user's requests come first. What the program reads by itself waits until they have asked for nothing for a moment:
/// where one thing follows on another, such as the rows of a table on its change, nothing gets in between.
///
/// Each job keeps its engine alive. So an engine's destructor finds no job left and closes its handles directly, on
/// whichever thread let go of it last.
class EngineQueue {
public:
    EngineQueue(DatabaseEngine &engine, std::string name);
    ~EngineQueue();

    /// Runs `job(std::stop_token)` in the turn of its owner; that token reports `stop` and `stopAll` alike. A stop fails a
    /// job that still waits at once, and turns whatever a running one throws afterwards into `queryCancelled`, but a lost
    /// connection into `cancelUnconfirmed`; `outcomeUnknown` stays. A job that succeeds all the same gives its answer:
    /// what it did has happened.
    template <typename Job>
    auto run(std::stop_token stop, Job job) -> QFuture<std::invoke_result_t<Job, std::stop_token>>
    {
        std::stop_source source, giveWay;
        const std::stop_token way = giveWay.get_token();
        auto [work, future] = packageJob([job = std::move(job), token = source.get_token(), way]() mutable {
            try {
                throwIfCancelled(token, way);
                return job(token);
            } catch (const DatabaseError &error) {
                if (!token.stop_requested() || error.kind() == DatabaseError::Kind::cancelUnconfirmed
                    || error.kind() == DatabaseError::Kind::outcomeUnknown)
                    throw;
                if (error.kind() == DatabaseError::Kind::connectionLost)
                    throw DatabaseError::cancelUnconfirmed(true).after(error.carriedOut());
                throw cancellation(way, error.carriedOut());
            } catch (...) {
                throwIfCancelled(token, way);
                throw;
            }
        });
        enqueue(std::move(stop), std::move(giveWay), std::move(source), std::move(work));
        return future;
    }

    /// Stops the running job and those that wait; later ones run as usual.
    void stopAll();
    /// If the running job is an agent's, it gives way. The user's passes those that wait.
    void stopRunningAgent();
    /// Those of agents give way, running or waiting.
    void stopAgents();

    static void throwIfCancelled(const std::stop_token &stop, const std::stop_token &way = {})
    {
        if (stop.stop_requested())
            throw cancellation(way);
    }

private:
    class Request;

    static DatabaseError cancellation(const std::stop_token &way, const QString &carriedOut = {})
    {
        return way.stop_requested() ? DatabaseError::gaveWay(carriedOut)
                                    : DatabaseError::queryCancelled().after(carriedOut);
    }
    void enqueue(std::stop_token stop, std::stop_source giveWay, std::stop_source source, std::function<void()> work);
    std::unique_ptr<Request> takeNext();
    void notePause();

    DatabaseEngine &m_engine;
    std::mutex m_mutex;
    std::stop_source m_stopAll;
    /// Stops the running job, if it is an agent's.
    std::stop_source m_runningAgent { std::nostopstate };
    std::deque<std::unique_ptr<Request>> m_waiting;
    std::condition_variable m_usersRequest;
    /// What runs is read by itself, or nobody wants it any more.
    std::atomic<bool> m_isReadingForNobody = false;
    /// Until which the program lets the user go on.
    std::chrono::steady_clock::time_point m_endOfPause;
    SerialQueue m_queue;
};

/// For a statement that was stopped and can save its changes bit by bit: the same error, which says that some may stay.
inline DatabaseError afterSavingPart(const DatabaseError &error)
{
    return error.after("It may already have saved changes, and these stay.");
}

/// Stands around a blocking call to a server. On a stop it calls `cancel` on a thread of its own, and again at
/// intervals, since a cancel that overtakes its statement is lost. The destructor waits for a cancel under way, which
/// therefore never hits the next statement; `cancel` must have a time limit of its own.
class CancelOnStop {
public:
    CancelOnStop(const std::stop_token &stop, std::function<void()> cancel);

private:
    std::jthread m_canceller;
    std::stop_callback<std::function<void()>> m_onStop;
};

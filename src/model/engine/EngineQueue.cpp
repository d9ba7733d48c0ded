/*
 * Each call of `enqueue` adds one `Request` to `m_waiting` and one task to the serial queue. A
 * task is not bound to its request: when its turn comes, `takeNext` chooses which one runs, so the
 * user's can pass others. `m_mutex` guards the waiting list, the stop sources and the end of the
 * pause. Stops are requested after it is released, because they call `Request::cancel` on the same
 * thread, and that can finish a waiting job there and then.
 */
#include "model/engine/EngineQueue.h"

#include "model/engine/SessionWork.h"
#include "platform/Log.h"

#include <QScopeGuard>

using namespace std::chrono_literals;

/// One job between being asked for and being done. Its work runs once: in its turn, or early by a stop, when it does
/// nothing but fail.
class EngineQueue::Request {
public:
    Request(EngineQueue &queue, const std::stop_token &stop, const std::stop_token &stopAll, std::stop_source giveWay,
            std::stop_source source, std::function<void()> work)
        : m_queue(queue),
          m_giveWay(std::move(giveWay)),
          m_source(std::move(source)),
          m_work(std::move(work)),
          m_onStop(stop, [this] { cancel(); }),
          m_onStopAll(stopAll, [this] { cancel(); }),
          m_onWay(m_giveWay.get_token(), [this] { cancel(); })
    {
    }

    /// In its turn. Once the user has stopped it, a server that is not within reach any more is not waited for.
    void run(const DatabaseEngine &engine)
    {
        // If a stop came first, `cancel` has already run the work and so failed the job. The
        // request then merely uses up its task.
        if (m_isTaken.test_and_set())
            return;
        requestOwner = m_owner;
        // Declared before `giveUp`, so it is run after it: the cancelling thread has ended by
        // then, and no `noteStop` can follow `noteEnd`.
        const auto end = qScopeGuard([&engine] { engine.work().noteEnd(); });
        m_queue.m_isReadingForNobody = m_owner == RequestOwner::program;
        const CancelOnStop giveUp(m_source.get_token(), [this, &engine] {
            if (!isStatement()) {
                m_queue.m_isReadingForNobody = true;
                return;
            }
            // `CancelOnStop` repeats this at intervals, so a server that falls silent some time
            // after the stop is noticed as well.
            engine.work().noteStop();
            if (engine.isServerSilent())
                engine.cut();
        });
        m_work();
    }

    bool isStatement() const { return isUsersStatement(m_owner); }
    bool isUsers() const { return isStatement() || m_owner == RequestOwner::view; }
    bool isInTurn() const { return m_owner == RequestOwner::userInTurn; }
    /// Makes an agent's give way.
    std::stop_source agentsStop() const
    {
        // For other owners the source has no stop state, and a request to stop it does nothing.
        // Callers need not ask whose request it is.
        return m_owner == RequestOwner::agent ? m_giveWay : std::stop_source(std::nostopstate);
    }

private:
    void cancel()
    {
        // This must come before the test below. A running job learns of the stop through this
        // token, and a waiting one finds it set when its work starts, so it throws before doing
        // anything.
        m_source.request_stop();
        if (m_isTaken.test_and_set())
            return;
        // Nobody stops what they have waited for. A server that has fallen silent over it would go unnoticed.
        if (isStatement() && m_queue.m_isReadingForNobody)
            m_queue.m_engine.work().noteStop(SessionWork::timeToRead);
        m_work();
    }

    EngineQueue &m_queue;
    // Taken over when the request is made; `run` sets it again for the time of the job.
    const RequestOwner m_owner = requestOwner;
    std::stop_source m_giveWay;
    std::stop_source m_source;
    std::function<void()> m_work;
    std::atomic_flag m_isTaken;
    // The callbacks stand last on purpose. If a token is already stopped, `cancel` runs during
    // construction and needs the members above. On destruction they go first, and wait for a
    // `cancel` that is under way on another thread.
    std::stop_callback<std::function<void()>> m_onStop;
    std::stop_callback<std::function<void()>> m_onStopAll;
    std::stop_callback<std::function<void()>> m_onWay;
};

static void cancelUntil(const std::stop_token &done, const std::function<void()> &cancel)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wake;
    // The pauses are 100, 200, 400, 800 and 1600 ms, then 2000 ms each time.
    for (auto pause = 100ms; !done.stop_requested(); pause = std::min(2 * pause, 2000ms)) {
        // An exception that left this thread would end the program. A failed attempt is logged,
        // and the next one follows after the pause.
        try {
            cancel();
        } catch (const std::exception &error) {
            logError("Engine", "Could not cancel: " + errorMessage(error));
        }
        // The condition is never true, so the wait ends with the pause or at once when `done` is
        // stopped. The mutex serves nothing but this wait.
        wake.wait_for(lock, done, pause, [] { return false; });
    }
}

EngineQueue::EngineQueue(DatabaseEngine &engine, std::string name) : m_engine(engine), m_queue(std::move(name)) { }

EngineQueue::~EngineQueue() = default;

void EngineQueue::stopRunningAgent()
{
    std::unique_lock lock(m_mutex);
    // The copy shares its state with the original, so it still means this job if the next one
    // starts after the unlock.
    std::stop_source running = m_runningAgent;
    lock.unlock();
    running.request_stop();
}

void EngineQueue::stopAgents()
{
    std::unique_lock lock(m_mutex);
    std::vector<std::stop_source> agents { m_runningAgent };
    for (const auto &request : m_waiting)
        agents.push_back(request->agentsStop());
    lock.unlock();
    for (std::stop_source &agent : agents)
        agent.request_stop();
}

void EngineQueue::enqueue(std::stop_token stop, std::stop_source giveWay, std::stop_source source,
                          std::function<void()> work)
{
    // `stopAll` replaces the source, so its token is fetched under the lock. The request is built
    // without it, as an already stopped token makes the constructor run `cancel`.
    std::unique_lock lock(m_mutex);
    const std::stop_token stopAll = m_stopAll.get_token();
    lock.unlock();
    auto request
        = std::make_unique<Request>(*this, stop, stopAll, std::move(giveWay), std::move(source), std::move(work));
    // Asked before the move: once the request is in the list, another task may take and destroy
    // it.
    const bool isUsers = request->isUsers(), isInTurn = request->isInTurn();
    lock.lock();
    m_waiting.push_back(std::move(request));
    lock.unlock();
    // A request in turn does not pass those ahead of it, so waiting agents must give way too. One
    // that passes them is held up by the running job alone.
    if (isInTurn)
        stopAgents();
    else if (isUsers)
        stopRunningAgent();
    m_usersRequest.notify_one();
    // There is one task for each request, and stopped requests stay in the list until a task takes
    // them. So `takeNext` always finds at least one.
    m_queue.run([this, engine = m_engine.shared_from_this()] {
        const std::unique_ptr<Request> next = takeNext();
        next->run(m_engine);
        m_isReadingForNobody = false;
        if (next->isUsers())
            notePause();
    });
}

std::unique_ptr<EngineQueue::Request> EngineQueue::takeNext()
{
    const auto usersFirst = [this] { return std::ranges::find_if(m_waiting, &Request::isUsers); };
    std::unique_lock lock(m_mutex);
    // A user's request ends the wait early. If their last one ended 30 ms ago, what the program
    // reads waits up to 70 ms more.
    m_usersRequest.wait_until(lock, m_endOfPause, [&] { return usersFirst() != m_waiting.end(); });
    // Searched again, since the list may have changed during the wait. Without a user's request,
    // or if the first of them is in turn, the oldest of all is taken.
    auto next = usersFirst();
    if (next == m_waiting.end() || (*next)->isInTurn())
        next = m_waiting.begin();
    std::unique_ptr<Request> request = std::move(*next);
    m_waiting.erase(next);
    // Set under the same lock as the removal, so `stopAgents` finds an agent's job either waiting
    // or running, and not in neither place.
    m_runningAgent = request->agentsStop();
    return request;
}

void EngineQueue::notePause()
{
    constexpr auto timeToAskForMore = 100ms; // a view first gets its answer
    const std::lock_guard lock(m_mutex);
    m_endOfPause = std::chrono::steady_clock::now() + timeToAskForMore;
}

void EngineQueue::stopAll()
{
    std::unique_lock lock(m_mutex);
    // Requests made from now on get the fresh source; the earlier one stops those that hold its
    // token.
    std::stop_source earlier = std::exchange(m_stopAll, std::stop_source());
    lock.unlock();
    earlier.request_stop();
}

// If the stop has already come, the callback starts the thread during construction, so
// `m_canceller` must be declared before `m_onStop`. On destruction the callback goes first, then
// the thread is told to stop and is joined.
CancelOnStop::CancelOnStop(const std::stop_token &stop, std::function<void()> cancel)
    : m_onStop(stop, [this, cancel = std::move(cancel)] { m_canceller = std::jthread(cancelUntil, cancel); })
{
}

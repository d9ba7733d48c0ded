#include "model/engine/EngineQueue.h"

#include "model/engine/RequestOwner.h"
#include "platform/Log.h"

#include <condition_variable>

using namespace std::chrono_literals;

namespace {

/// One job between being asked for and being done. It is settled once: in its turn, or early by a stop, when its
/// work does nothing but fail.
class Request {
public:
    Request(const std::stop_token &stop, const std::stop_token &stopAll, const std::stop_token &way,
            std::stop_source source, std::function<void()> work)
        : m_source(std::move(source)),
          m_work(std::move(work)),
          m_onStop(stop, [this] { cancel(); }),
          m_onStopAll(stopAll, [this] { cancel(); }),
          m_onWay(way, [this] { cancel(); })
    {
    }

    void settle()
    {
        if (!m_isTaken.test_and_set())
            m_work();
    }

private:
    void cancel()
    {
        m_source.request_stop();
        settle();
    }

    std::stop_source m_source;
    std::function<void()> m_work;
    std::atomic_flag m_isTaken;
    std::stop_callback<std::function<void()>> m_onStop;
    std::stop_callback<std::function<void()>> m_onStopAll;
    std::stop_callback<std::function<void()>> m_onWay;
};

void cancelUntil(const std::stop_token &done, const std::function<void()> &cancel)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wake;
    for (auto pause = 100ms; !done.stop_requested(); pause = std::min(2 * pause, 2000ms)) {
        try {
            cancel();
        } catch (const std::exception &error) {
            logError("Engine", "Could not cancel: " + errorMessage(error));
        }
        wake.wait_for(lock, done, pause, [] { return false; });
    }
}

}

std::stop_token EngineQueue::nextWay()
{
    if (requestOwner == RequestOwner::user)
        stopAgents();
    const std::lock_guard lock(m_mutex);
    return requestOwner == RequestOwner::agent ? m_way.get_token() : std::stop_token();
}

void EngineQueue::stopAgents()
{
    std::unique_lock lock(m_mutex);
    std::stop_source earlier = std::exchange(m_way, std::stop_source());
    lock.unlock();
    earlier.request_stop();
}

void EngineQueue::enqueue(std::stop_token stop, std::stop_token way, std::stop_source source,
                          std::function<void()> work)
{
    std::unique_lock lock(m_mutex);
    const std::stop_token stopAll = m_stopAll.get_token();
    lock.unlock();
    auto request = std::make_unique<Request>(stop, stopAll, way, std::move(source), std::move(work));
    m_queue.run([engine = m_engine.shared_from_this(), request = std::move(request)]() mutable {
        std::exchange(request, nullptr)->settle();
    });
}

void EngineQueue::stopAll()
{
    std::unique_lock lock(m_mutex);
    std::stop_source earlier = std::exchange(m_stopAll, std::stop_source());
    lock.unlock();
    earlier.request_stop();
}

CancelOnStop::CancelOnStop(const std::stop_token &stop, std::function<void()> cancel)
    : m_onStop(stop, [this, cancel = std::move(cancel)] { m_canceller = std::jthread(cancelUntil, cancel); })
{
}

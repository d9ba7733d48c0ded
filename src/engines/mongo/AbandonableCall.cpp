#include "engines/mongo/AbandonableCall.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

struct AbandonableCall::Running {
    void add(int calls)
    {
        const std::lock_guard lock(mutex);
        count += calls;
        changed.notify_all();
    }

    bool waitForNone(std::chrono::milliseconds limit)
    {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, limit, [this] { return count == 0; });
    }

    std::mutex mutex;
    std::condition_variable_any changed;
    int count = 0;
};

namespace {

/// The driver cleans up after itself when the program exits. Calls that are about to end get a moment to do so first.
struct AllCalls {
    ~AllCalls() { running->waitForNone(500ms); }

    std::shared_ptr<AbandonableCall::Running> running = std::make_shared<AbandonableCall::Running>();
};

}

AbandonableCall::AbandonableCall(std::function<void()> call) : m_running(std::make_shared<Running>())
{
    static const AllCalls allCalls;
    m_running->add(1);
    allCalls.running->add(1);
    std::thread([call = std::move(call), own = m_running, all = allCalls.running]() mutable {
        std::exchange(call, nullptr)();
        own->add(-1);
        all->add(-1);
    }).detach();
}

bool AbandonableCall::waitFor(std::chrono::milliseconds limit) { return m_running->waitForNone(limit); }

void AbandonableCall::waitUntilStopped(const std::stop_token &stop)
{
    std::unique_lock lock(m_running->mutex);
    m_running->changed.wait(lock, stop, [this] { return m_running->count == 0; });
}

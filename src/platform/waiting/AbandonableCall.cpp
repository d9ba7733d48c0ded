#include "platform/waiting/AbandonableCall.h"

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

    bool waitForNone(QDeadlineTimer deadline, const std::stop_token &stop = {})
    {
        std::unique_lock lock(mutex);
        const auto isOver = [this] { return count == 0; };
        return deadline.isForever() ? changed.wait(lock, stop, isOver)
                                    : changed.wait_for(lock, stop, deadline.remainingTimeAsDuration(), isOver);
    }

    std::mutex mutex;
    std::condition_variable_any changed;
    int count = 0;
};

namespace {

/// Libraries clean up after themselves when the program exits. Calls that are about to end get a moment to do so first.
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
    std::thread thread([call = std::move(call), own = m_running, all = allCalls.running]() mutable {
        std::exchange(call, nullptr)();
        own->add(-1);
        all->add(-1);
    });
    m_thread = thread.native_handle();
    thread.detach();
}

bool AbandonableCall::waitFor(QDeadlineTimer deadline, const std::stop_token &stop)
{
    return m_running->waitForNone(deadline, stop);
}

std::optional<std::chrono::nanoseconds> AbandonableCall::busyTime() const
{
    const std::lock_guard lock(m_running->mutex);
    clockid_t clock;
    timespec time {};
    if (m_running->count == 0 || pthread_getcpuclockid(m_thread, &clock) != 0 || clock_gettime(clock, &time) != 0)
        return std::nullopt;
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

void AbandonableCall::yieldToOthers() const
{
    const std::lock_guard lock(m_running->mutex);
    const sched_param none {};
    if (m_running->count > 0)
        pthread_setschedparam(m_thread, SCHED_IDLE, &none);
}

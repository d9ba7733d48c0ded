#include "platform/waiting/AbandonableCall.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

struct AbandonableCall::Running {
    std::mutex mutex;
    std::condition_variable_any changed;
    bool isOver = false;
};

AbandonableCall::AbandonableCall(std::function<void()> call) : m_running(std::make_shared<Running>())
{
    std::thread thread([call = std::move(call), running = m_running]() mutable {
        std::exchange(call, nullptr)();
        const std::lock_guard lock(running->mutex);
        running->isOver = true;
        running->changed.notify_all();
    });
    m_thread = thread.native_handle();
    thread.detach();
}

bool AbandonableCall::waitFor(QDeadlineTimer deadline, const std::stop_token &stop)
{
    std::unique_lock lock(m_running->mutex);
    const auto isOver = [this] { return m_running->isOver; };
    return deadline.isForever() ? m_running->changed.wait(lock, stop, isOver)
                                : m_running->changed.wait_for(lock, stop, deadline.remainingTimeAsDuration(), isOver);
}

std::optional<std::chrono::nanoseconds> AbandonableCall::busyTime() const
{
    const std::lock_guard lock(m_running->mutex);
    clockid_t clock;
    timespec time {};
    if (m_running->isOver || pthread_getcpuclockid(m_thread, &clock) != 0 || clock_gettime(clock, &time) != 0)
        return std::nullopt;
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

void AbandonableCall::yieldToOthers() const
{
    const std::lock_guard lock(m_running->mutex);
    const sched_param none {};
    if (!m_running->isOver)
        pthread_setschedparam(m_thread, SCHED_IDLE, &none);
}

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
    std::thread([call = std::move(call), running = m_running]() mutable {
        std::exchange(call, nullptr)();
        const std::lock_guard lock(running->mutex);
        running->isOver = true;
        running->changed.notify_all();
    }).detach();
}

bool AbandonableCall::waitFor(QDeadlineTimer deadline, const std::stop_token &stop)
{
    std::unique_lock lock(m_running->mutex);
    const auto isOver = [this] { return m_running->isOver; };
    return deadline.isForever() ? m_running->changed.wait(lock, stop, isOver)
                                : m_running->changed.wait_for(lock, stop, deadline.remainingTimeAsDuration(), isOver);
}

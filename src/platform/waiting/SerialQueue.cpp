#include "platform/waiting/SerialQueue.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <pthread.h>
#include <semaphore>

struct SerialQueue::Jobs {
    /// Empty once a stop was asked for and no job is left.
    std::function<void()> takeNext(const std::stop_token &stop)
    {
        std::unique_lock lock(mutex);
        if (!wake.wait(lock, stop, [this] { return !waiting.empty(); }))
            return {};
        auto job = std::move(waiting.front());
        waiting.pop_front();
        return job;
    }

    std::mutex mutex;
    std::condition_variable_any wake;
    std::deque<std::function<void()>> waiting;
};

SerialQueue::SerialQueue(std::string name)
    : m_jobs(std::make_shared<Jobs>()),
      m_thread([jobs = m_jobs, name = std::move(name)](std::stop_token stop) {
          constexpr size_t longestThreadName = 15;
          pthread_setname_np(pthread_self(), name.substr(0, longestThreadName).c_str());
          while (const auto job = jobs->takeNext(stop))
              job();
      })
{
}

SerialQueue::~SerialQueue()
{
    m_thread.request_stop();
    if (m_thread.get_id() == std::this_thread::get_id())
        m_thread.detach();
}

void SerialQueue::finish(std::chrono::milliseconds limit)
{
    const auto isIdle = std::make_shared<std::binary_semaphore>(0);
    enqueue([isIdle] { isIdle->release(); });
    isIdle->try_acquire_for(limit);
}

void SerialQueue::enqueue(std::function<void()> job)
{
    const std::lock_guard lock(m_jobs->mutex);
    m_jobs->waiting.push_back(std::move(job));
    m_jobs->wake.notify_one();
}

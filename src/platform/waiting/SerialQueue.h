#pragma once

#include <QFuture>
#include <QPromise>
#include <QThreadPool>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>

/// A job as a plain function, and the future that gets what the job returns or throws.
template <typename Job> auto packageJob(Job job)
{
    using Result = std::invoke_result_t<Job>;
    auto promise = std::make_shared<QPromise<Result>>();
    promise->start();
    std::function<void()> run = [promise, job = std::make_shared<Job>(std::move(job))] {
        try {
            if constexpr (std::is_void_v<Result>)
                (*job)();
            else
                promise->addResult((*job)());
        } catch (...) {
            promise->setException(std::current_exception());
        }
        promise->finish();
    };
    return std::pair { std::move(run), promise->future() };
}

/// Runs a job that needs no order among others, such as sorting or laying out, on the shared pool of threads.
template <typename Job> auto runInBackground(Job job) -> QFuture<std::invoke_result_t<Job>>
{
    auto [run, future] = packageJob(std::move(job));
    QThreadPool::globalInstance()->start(std::move(run));
    return future;
}

/// One thread that takes jobs in order. What a job throws arrives where its future is awaited.
///
/// The destructor waits for the jobs that are left: an owner whose jobs use its members declares the queue last.
/// A job may also hold the last reference to the owner.
class SerialQueue {
public:
    explicit SerialQueue(std::string name);
    ~SerialQueue();
    SerialQueue(const SerialQueue &) = delete;
    SerialQueue &operator=(const SerialQueue &) = delete;

    /// Waits for the jobs so far. A queue that lives as long as the program does so in `std::at_quick_exit`.
    void finish(std::chrono::milliseconds limit);

    template <typename Job> auto run(Job job) -> QFuture<std::invoke_result_t<Job>>
    {
        auto [run, future] = packageJob(std::move(job));
        enqueue(std::move(run));
        return future;
    }

private:
    struct Jobs;
    void enqueue(std::function<void()> job);

    std::shared_ptr<Jobs> m_jobs;
    std::jthread m_thread;
};

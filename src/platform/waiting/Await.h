#pragma once

#include <QCoroTask>
#include <QFuture>
#include <QPointer>

/// Ends a coroutine whose owner was deleted while it waited. Not a std::exception, so that no handler of errors
/// touches the deleted owner; for the same reason a coroutine never says `catch (...)`.
class OwnerGone { };

/// Awaits on behalf of `owner`: gives the answer, rethrows the failure, or throws OwnerGone.
template <typename T> QCoro::Task<T> awaitFor(const QObject *owner, QCoro::Task<T> task)
{
    const QPointer<const QObject> alive(owner);
    try {
        if constexpr (std::is_void_v<T>) {
            co_await std::move(task);
            if (alive)
                co_return;
        } else {
            T answer = co_await std::move(task);
            if (alive)
                co_return std::move(answer);
        }
    } catch (...) {
        if (alive)
            throw;
    }
    throw OwnerGone();
}

/// Resumes from the event loop even when the future has finished already. Otherwise a quick answer would overtake the
/// earlier ones of its queue, whose events still wait there.
struct FutureEnd {
    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> waiting) const;
    void await_resume() const { }

    QFuture<void> future;
};

/// For coroutines that hold everything they touch by value and so have no owner to lose.
template <typename T> QCoro::Task<T> asTask(QFuture<T> future)
{
    co_await FutureEnd { QFuture<void>(future) };
    future.waitForFinished(); // rethrows
    if constexpr (std::is_copy_constructible_v<T>)
        co_return future.result();
    else if constexpr (!std::is_void_v<T>)
        co_return future.takeResult();
}

template <typename T> QCoro::Task<T> awaitFor(const QObject *owner, QFuture<T> future)
{
    return awaitFor(owner, asTask(std::move(future)));
}

/// Starts a task that nobody awaits: a failure is logged, never lost. The task must not be a lambda with captures,
/// which would be gone after its first `co_await`.
void launch(QCoro::Task<> task);

#pragma once

#include "platform/waiting/Await.h"

#include <chrono>
#include <optional>
#include <stop_token>

// All of these but a pause throw UserCancelled after a stop.

void throwIfStopped(const std::stop_token &stop);

/// Finishes after this time. What has awaited QCoro's timers knows its Cause no more.
QFuture<void> pauseOf(std::chrono::milliseconds time);

/// Returns when the work has finished or the limit, if there is one, has passed; the work goes on.
QCoro::Task<> waitAtMost(QFuture<void> work, std::optional<std::chrono::seconds> limit, std::stop_token stop);

/// Awaits work that cannot itself be stopped, such as a key ring that waits for the user to unlock it.
template <typename T> QCoro::Task<T> untilStopped(QFuture<T> answer, std::stop_token stop)
{
    co_await waitAtMost(QFuture<void>(answer), std::nullopt, stop);
    co_return co_await asTask(answer);
}

#pragma once

#include <QCoroTask>
#include <QFuture>
#include <chrono>
#include <optional>
#include <stop_token>

/// Returns when the work has finished or the limit, if there is one, has passed; the work goes on. Throws
/// UserCancelled after a stop.
QCoro::Task<> waitAtMost(QFuture<void> work, std::optional<std::chrono::seconds> limit, std::stop_token stop);

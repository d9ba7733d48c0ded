#pragma once

#include <atomic>
#include <stop_token>

/// Shared by a job on a worker and the view that waits for it.
struct WorkProgress {
    std::stop_token stop;
    /// From 0 to 1.
    std::atomic<double> fraction = 0;
};

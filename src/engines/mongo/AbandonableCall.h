#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>

/// A blocking call on a thread of its own, so that its caller can give up on it. The driver offers no way to break off
/// its wait for a server that has fallen silent.
///
/// The call runs on when this object is gone: it must own all that it touches, and must not throw.
class AbandonableCall {
public:
    explicit AbandonableCall(std::function<void()> call);

    /// False when the call has not ended within the limit.
    bool waitFor(std::chrono::milliseconds limit);
    void waitUntilStopped(const std::stop_token &stop);

    /// Counts calls that have not ended.
    struct Running;

private:
    std::shared_ptr<Running> m_running;
};

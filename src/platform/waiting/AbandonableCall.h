#pragma once

#include <QDeadlineTimer>
#include <functional>
#include <memory>
#include <stop_token>

/// A blocking call on a thread of its own, so that its caller can give up on it. Nothing breaks off the look-up
/// of a name, or a library's wait for a server that has fallen silent.
///
/// The call runs on when this object is gone: it must own all that it touches, and must not throw.
class AbandonableCall {
public:
    explicit AbandonableCall(std::function<void()> call);

    /// False when the deadline or a stop came before the end of the call.
    bool waitFor(QDeadlineTimer deadline, const std::stop_token &stop = {});

    /// Counts calls that have not ended.
    struct Running;

private:
    std::shared_ptr<Running> m_running;
};

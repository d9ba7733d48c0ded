#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <stop_token>

/// Once an engine is told to disconnect, a server gets a moment to end what runs. Then the connection is cut, so that
/// nobody waits for an answer that may never come.
class Leaving {
public:
    void begin()
    {
        auto notYet = never;
        m_end.compare_exchange_strong(notYet, Clock::now() + std::chrono::seconds(2));
    }

    /// For the next connection.
    void reset() { m_end = never; }

    /// From any thread.
    bool isOverdue() const { return Clock::now() > m_end.load(); }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr auto never = Clock::time_point::max();

    std::atomic<Clock::time_point> m_end = never;
};

/// For a session that only an agent uses, and for which the user would wait: a stop also begins to leave it.
class LeavingAtStop : public Leaving {
public:
    explicit LeavingAtStop(const std::stop_token &stop) : m_onStop(stop, [this] { begin(); }) { }

private:
    std::stop_callback<std::function<void()>> m_onStop;
};

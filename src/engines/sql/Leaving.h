#pragma once

#include "model/engine/SessionWork.h"
#include "platform/Error.h"
#include "platform/Log.h"

/// Once an engine is told to disconnect, a server gets a moment to end what runs. Then the connection is cut, so that
/// nobody waits for an answer that may never come.
class Leaving {
public:
    /// `users` is given for the session in which the user works.
    explicit Leaving(SessionWork *users = nullptr) : m_users(users) { }

    void begin()
    {
        auto notYet = never;
        m_end.compare_exchange_strong(notYet, Clock::now() + std::chrono::seconds(2));
    }

    /// For the next connection.
    void reset() { m_end = never; }

    /// From any thread.
    bool isOverdue() const { return Clock::now() > m_end.load(); }
    SessionWork *users() const { return m_users; }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr auto never = Clock::time_point::max();

    SessionWork *const m_users;
    std::atomic<Clock::time_point> m_end = never;
};

/// For a session that only an agent uses, and for which the user would wait: a stop also begins to leave it.
class LeavingAtStop : public Leaving {
public:
    explicit LeavingAtStop(const std::stop_token &stop) : m_onStop(stop, [this] { begin(); }) { }

private:
    std::stop_callback<std::function<void()>> m_onStop;
};

/// Whether a line may be cut, so that nobody waits for a server that does not end a statement.
using MayCut = std::function<bool()>;

/// For CancelOnStop: ends what runs on `line` for `owner`. What the user has open in their session goes with the line. So
/// there only the stop of their own statement may cost it, and what runs by itself is waited for until they leave.
template <typename Line>
std::function<void()> endingStatement(const Line &line, const Leaving *leaving, RequestOwner owner = requestOwner)
{
    const bool isSparing = leaving && leaving->users() && !isUsersStatement(owner);
    return [&line, leaving, isSparing] {
        const auto isLeft = [leaving] { return leaving && leaving->isOverdue(); };
        if (isLeft())
            line.cut();
        else
            line.endStatement([=] { return !isSparing || isLeft(); });
    };
}

/// For rows that find no room, and may go on for hours.
template <typename Line> void endAtAnyCost(const Line &line) noexcept
{
    try {
        line.endStatement([] { return true; });
    } catch (const std::exception &error) {
        logError("Engine", "Could not end the statement: " + errorMessage(error));
    }
}

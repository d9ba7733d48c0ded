#pragma once

#include "model/engine/RequestOwner.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <stop_token>

/// What runs on one session, for the user or for one of their agents, and must not be ended unasked. For the main thread.
class SessionWork : public std::enable_shared_from_this<SessionWork> {
public:
    /// One piece of it. Whoever runs it holds it until the server has ended it, which is also after a stop.
    class Piece {
    public:
        Piece(std::weak_ptr<SessionWork> work, QString text, const std::stop_token &stop, RequestOwner owner);
        ~Piece();

        /// Reports the stop that was handed in, and `stopAll`.
        std::stop_token stop() const { return m_stop.get_token(); }
        const QString &text() const { return m_text; }

    private:
        friend SessionWork;

        std::weak_ptr<SessionWork> m_work;
        QString m_text;
        RequestOwner m_owner;
        std::stop_source m_stop;
        std::stop_callback<std::function<void()>> m_onStop;
    };

    /// `text` is what runs, as it was written.
    [[nodiscard]] std::shared_ptr<const Piece> begin(const QString &text, const std::stop_token &stop,
                                                     RequestOwner owner = RequestOwner::user);
    /// How many the user has begun. An answer about what runs holds only until there is more.
    int usersBeginCount() const { return m_usersBeginCount; }
    /// Whether something runs that nobody has stopped.
    bool isRunning() const;
    /// The same, where all of it is an agent's.
    bool isRunningForAgentsOnly() const;
    /// It may leave a transaction open.
    bool isBeginningTransaction() const;
    void stopAll();
    /// For as long as the caller holds what it gives, agents are to begin nothing here.
    std::shared_ptr<const void> keepAgentsOut();
    bool isClosedToAgents() const { return !m_agentsBan.expired(); }
    /// Makes a request for the user, be it a statement or a page of a table: see `RequestOwner`.
    template <typename Request> auto requestForUser(Request request, RequestOwner owner = RequestOwner::user)
    {
        const auto answer = requestFor(owner, std::move(request));
        noteUsersRequest(QFuture<void>(answer));
        return answer;
    }
    /// The ends of those that the session has not answered yet. It does one thing after the other, so the next one waits
    /// for them all.
    QList<QFuture<void>> usersRequests() const;
    /// To be asked before the next one is made: whether that will wait. If so, `onTurn` is called when the session comes to
    /// it, unless `owner` is gone or it was stopped.
    bool awaitTurn(const QObject *owner, std::stop_token stop, std::function<void()> onTurn) const;

    /// In which a server that has heard a stop must have ended what runs.
    static constexpr std::chrono::seconds timeToStop { 5 };
    /// The same for what the program reads by itself, which is not stopped: the catalogue of a large database.
    static constexpr std::chrono::seconds timeToRead { 10 };
    // For any thread, about whatever the session was last told to stop.
    void noteStop(std::chrono::seconds limit = timeToStop);
    void noteEnd()
    {
        m_endOfStop = never;
        m_isBeingUndone = false;
    }
    /// The server has just told through another session whether it still works on it.
    void noteUndoing(bool isBeingUndone) { m_isBeingUndone = isBeingUndone; }
    /// A large change takes as long to undo as it took to make.
    bool isBeingUndone() const { return m_isBeingUndone; }
    /// It may have ended long ago, and a relay on the way has forgotten this session.
    bool isStopOverdue() const { return !m_isBeingUndone && Clock::now() > m_endOfStop.load(); }

    /// What the session before had that this one lacks. The first text that the user runs is refused for it, or tells it
    /// with its outcome.
    void setLoss(const QString &loss) { m_loss = loss; }
    const QString &loss() const { return m_loss; }
    QString takeLoss() { return std::exchange(m_loss, {}); }

    /// Another session has taken this one's place, or none.
    bool isOver() const { return m_isOver; }
    void setOver() { m_isOver = true; }

    /// Called with the text of each piece that has ended, however that went.
    std::function<void(const QString &text)> onEnded;

private:
    using Clock = std::chrono::steady_clock;
    static constexpr auto never = Clock::time_point::max();

    QList<std::shared_ptr<Piece>> pieces() const;
    void noteUsersRequest(QFuture<void> request);

    std::vector<std::weak_ptr<Piece>> m_pieces;
    QList<QFuture<void>> m_usersRequests;
    std::weak_ptr<const void> m_agentsBan;
    std::atomic<Clock::time_point> m_endOfStop = never;
    std::atomic<bool> m_isBeingUndone = false;
    int m_usersBeginCount = 0;
    QString m_loss;
    bool m_isOver = false;
};

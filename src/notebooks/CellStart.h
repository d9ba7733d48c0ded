#pragma once

#include <QPromise>
#include <functional>
#include <optional>
#include <stop_token>

/// A cell's run, from the key to its outcome, among the others of its notebook. What is started before it has ended may
/// build on it. So when it comes to nothing, be it that it fails, is stopped or is not run after all, the next one does
/// too, and so on.
class CellStart {
public:
    explicit CellStart(const QString &cellId) : cellId(cellId) { m_answer.start(); }

    void follow(const CellStart &earlier)
    {
        m_earlierAnswer = earlier.m_answer.future();
        m_earlierFailure = earlier.m_failure.get_token();
        m_onEarlierFailure.emplace(m_earlierFailure, ending());
    }

    /// To the question whether the one before may run.
    QFuture<void> earlierAnswer() const { return m_earlierAnswer; }
    void noteAnswer() { m_answer.finish(); }

    void comeToNothing() { ending()(); }
    /// With the one before, and not by a stop of its own.
    bool isDropped() const { return m_earlierFailure.stop_requested() && !m_stop.stop_requested(); }

    /// Calls `request(stop)`, which gives its future.
    template <typename Request> auto run(const std::stop_token &stop, Request request)
    {
        m_stop = stop;
        m_onStop.emplace(stop, ending());
        auto answer = request(m_request.get_token());
        // On the session's thread, and so before that takes up the next request.
        answer.then([failure = m_failure](const decltype(answer) &ended) mutable {
            if (ended.isCanceled())
                failure.request_stop();
        });
        return answer;
    }

    const QString cellId;

private:
    std::function<void()> ending() const
    {
        return [request = m_request, failure = m_failure]() mutable {
            request.request_stop();
            failure.request_stop();
        };
    }

    using OnStop = std::optional<std::stop_callback<std::function<void()>>>;

    QPromise<void> m_answer;
    std::stop_source m_request;
    std::stop_source m_failure;
    QFuture<void> m_earlierAnswer;
    std::stop_token m_earlierFailure;
    std::stop_token m_stop;
    OnStop m_onEarlierFailure;
    OnStop m_onStop;
};

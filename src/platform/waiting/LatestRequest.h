#pragma once

#include <stop_token>

/// The one request of its kind that still counts. Beginning another stops it, and so does the end of its owner.
///
///     const auto stop = m_pageRequest.begin();
///     const auto page = co_await awaitFor(this, m_engine->execute(sql, stop));
///     if (stop.stop_requested())
///         co_return;
class LatestRequest {
public:
    LatestRequest() = default;
    LatestRequest(const LatestRequest &) = delete;
    LatestRequest &operator=(const LatestRequest &) = delete;
    ~LatestRequest() { stop(); }

    std::stop_token begin()
    {
        stop();
        m_source = std::stop_source();
        return m_source.get_token();
    }

    void stop() { m_source.request_stop(); }

private:
    std::stop_source m_source { std::nostopstate };
};

#pragma once

#include "engines/mongo/driver/MongoSession.h"

#include <future>

/// Begins the jobs in their order, until one gives false. Those on other connections may still run when it returns.
void runSideBySide(MongoSession &session, std::vector<std::function<bool(MongoSession &)>> jobs);

/// Gives `work(MongoSession &, item)` for each item, or throws the first failure. Many items are shared with further
/// connections to the same server, so that their round trips overlap. The work must own all that it touches.
template <typename Item, typename Work> auto mapSideBySide(MongoSession &session, const QList<Item> &items, Work work)
{
    using Result = std::invoke_result_t<Work, MongoSession &, Item>;
    std::vector<std::function<bool(MongoSession &)>> jobs;
    std::vector<std::future<Result>> answers;
    for (const Item &item : items) {
        const auto promise = std::make_shared<std::promise<Result>>();
        answers.push_back(promise->get_future());
        jobs.emplace_back([promise, work, item](MongoSession &session) {
            try {
                promise->set_value(work(session, item));
                return true;
            } catch (const std::exception &) {
                promise->set_exception(std::current_exception());
                return false;
            }
        });
    }
    runSideBySide(session, std::move(jobs));
    QList<Result> results;
    for (std::future<Result> &answer : answers)
        results.append(answer.get());
    return results;
}

#pragma once

#include <QDeadlineTimer>
#include <QFuture>
#include <memory>
#include <stop_token>

class PostgreSQLEngine;

/// Keeps a snapshot's session out of others' way on the source: as soon as somebody waits for its locks it is ended
/// there, and its work begins anew. So a migration neither waits for long nor dies of a deadlock.
class GivingWay {
public:
    /// For how many milliseconds the session may wait for a lock: meanwhile it holds others, and whoever waits for those
    /// dies of a deadlock once the server looks for one.
    static constexpr auto longestWaitQuery
        = "SELECT least(setting::int, 1000) FROM pg_catalog.pg_settings WHERE name = 'deadlock_timeout'";

    /// The name is its `application_name`. `watcher` is connected to the source, and does nothing else meanwhile. Without one nobody looks.
    GivingWay(std::shared_ptr<PostgreSQLEngine> watcher, const QString &sessionName);
    ~GivingWay() { m_stop.request_stop(); }
    GivingWay(const GivingWay &) = delete;
    GivingWay &operator=(const GivingWay &) = delete;

    /// After a failure: whether locks have caused it, or `isOutrun` tells that changes to the tables have, so that the work
    /// should begin anew. Answers once nobody is changing tables. Throws when they have done so for too long.
    QFuture<bool> callsForNewAttempt(std::stop_token stop, bool isOutrun = false);

private:
    void beginToWatch();

    const std::shared_ptr<PostgreSQLEngine> m_watcher;
    const QString m_watch;
    std::stop_source m_stop;
    const QDeadlineTimer m_patience;
    int m_attempts = 0;
};

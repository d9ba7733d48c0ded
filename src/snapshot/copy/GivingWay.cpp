#include "snapshot/copy/GivingWay.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"

#include <QUuid>

using namespace std::chrono_literals;

namespace {

constexpr auto longestPatience = 60s;

/// The server itself looks, since it ends one of two that wait for each other after a second: by then, a question might
/// not have come back over a slow line. It stops looking after half a minute, in case that nobody is left to stop it.
///
/// A row stands for each lock that the session waits for or, first, makes others wait for. Of these, logins without
/// special rights see no more than this. The session may idle between two statements, which a cancel would not touch.
constexpr auto watch = R"(
DO $$
DECLARE
    met record;
BEGIN
    FOR look IN 1 .. 150 LOOP
        SELECT own.pid, own.pid = ANY (blockers) AS is_in_the_way INTO met
        FROM pg_catalog.pg_stat_activity own
        JOIN (SELECT pid, pg_catalog.pg_blocking_pids(pid) AS blockers
              FROM (SELECT DISTINCT pid FROM pg_catalog.pg_locks WHERE NOT granted) each) waiting
             ON own.pid = waiting.pid OR own.pid = ANY (blockers)
        WHERE own.application_name = '%1'
        ORDER BY is_in_the_way DESC;
        IF FOUND THEN
            PERFORM pg_catalog.set_config('brindle.has_met_locks', 'yes', false);
            COMMIT; -- a cancel would undo it
            PERFORM pg_catalog.pg_terminate_backend(met.pid) WHERE met.is_in_the_way;
        END IF;
        COMMIT; -- the next look shall see what is new, and vacuum need not wait for this one
        BEGIN
            PERFORM pg_catalog.pg_sleep(0.2);
        EXCEPTION WHEN query_canceled THEN
            RETURN; -- no error for the server's log
        END;
    END LOOP;
END $$)";

/// Since the last time that this was asked.
constexpr auto hasMetLocks = "SELECT pg_catalog.current_setting('brindle.has_met_locks', true), "
                             "pg_catalog.set_config('brindle.has_met_locks', 'no', false)";

}

QString GivingWay::newSessionName() { return "brindle-snapshot-" + QUuid::createUuid().toString(QUuid::Id128); }

GivingWay::GivingWay(std::shared_ptr<PostgreSQLEngine> watcher, const QString &sessionName)
    : m_watcher(std::move(watcher)),
      m_watch(QString(watch).arg(sessionName)),
      m_patience(longestPatience)
{
    beginToWatch();
}

void GivingWay::beginToWatch()
{
    if (!m_watcher)
        return;
    m_stop = std::stop_source();
    runOnOwnQueue([watcher = m_watcher, watch = m_watch, stop = m_stop.get_token()] {
        try {
            while (true)
                blockFor(watcher->executeCommand(watch, stop));
        } catch (const std::exception &error) {
            if (!stop.stop_requested())
                logError("LocalSnapshot", "Could not look for others who wait: " + errorMessage(error));
        }
    });
}

QFuture<bool> GivingWay::callsForNewAttempt()
{
    if (!m_watcher)
        return QtFuture::makeReadyFuture(false);
    m_stop.request_stop();
    const QFuture<QueryResult> answer = m_watcher->queryPreservingNumerics(hasMetLocks);
    beginToWatch();
    return runOnOwnQueue([answer, patience = m_patience] {
        if (blockFor(answer).value(0, 0).description() != "yes")
            return false;
        if (patience.hasExpired())
            throw Error("Others need the source's tables for themselves, as a migration does, and a snapshot would "
                        "hold them up. Try again once they have finished.");
        return true;
    });
}

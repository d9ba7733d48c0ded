#include "snapshot/copy/GivingWay.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "engines/sql/postgresql/WaitingForLocks.h"
#include "platform/text/CountText.h"
#include "snapshot/copy/planning/BlockingWork.h"

using namespace std::chrono_literals;

namespace {

/// Where migrations follow each other, most attempts over a slow line meet one, and some do not.
constexpr auto longestPatience = 300s;

/// The server itself looks, since it ends one of two that wait for each other after a second: by then, a question might
/// not have come back over a slow line. It stops looking after half a minute, in case that nobody is left to stop it.
///
/// A row stands for each lock that the session waits for or, first, makes others wait for. The session may idle between two
/// statements, which a cancel would not touch.
constexpr auto watch = R"(
DO $$
DECLARE
    met record;
BEGIN
    FOR look IN 1 .. 150 LOOP
        SELECT own.pid, own.pid = ANY (blockers) AS is_in_the_way INTO met
        FROM pg_catalog.pg_stat_activity own
        JOIN (%1) AS waiting ON own.pid = waiting.pid OR own.pid = ANY (blockers)
        WHERE own.application_name = '%2'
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

/// An attempt that begins while tables are being changed is bound to fail, and one that begins right after that has the
/// most time until the next change.
constexpr auto waitForQuiet = R"(
DO $$
BEGIN
    FOR look IN 1 .. 150 LOOP
        EXIT WHEN pg_catalog.current_setting('brindle.has_met_locks', true) IS DISTINCT FROM 'yes'
            OR NOT EXISTS (SELECT FROM pg_catalog.pg_locks
                           JOIN pg_catalog.pg_class c ON c.oid = relation
                           JOIN pg_catalog.pg_database d ON d.oid = database
                           WHERE mode = 'AccessExclusiveLock' AND relkind IN ('r', 'p') AND relpersistence <> 't'
                             AND datname = pg_catalog.current_database());
        COMMIT;
        BEGIN
            PERFORM pg_catalog.pg_sleep(0.1);
        EXCEPTION WHEN query_canceled THEN
            RETURN; -- the login may have a time limit
        END;
    END LOOP;
END $$)";

/// Since the last time that this was asked.
constexpr auto hasMetLocks = "SELECT pg_catalog.current_setting('brindle.has_met_locks', true), "
                             "pg_catalog.set_config('brindle.has_met_locks', 'no', false)";

}

GivingWay::GivingWay(std::shared_ptr<PostgreSQLEngine> watcher, const QString &sessionName)
    : m_watcher(std::move(watcher)),
      m_watch(QString(watch).arg(whoWaitsForLocks, sessionName)),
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

QFuture<bool> GivingWay::callsForNewAttempt(std::stop_token stop, bool isOutrun)
{
    if (!m_watcher || m_watcher->isServerSilent())
        return QtFuture::makeReadyFuture(false);
    m_stop.request_stop();
    const QFuture<void> quiet = m_watcher->executeCommand(waitForQuiet, stop);
    const QFuture<QueryResult> answer = m_watcher->queryPreservingNumerics(hasMetLocks, stop);
    beginToWatch();
    return runOnOwnQueue([quiet, answer, isOutrun, patience = m_patience, attempts = ++m_attempts] {
        try {
            blockFor(quiet);
            if (blockFor(answer).value(0, 0).description() != "yes" && !isOutrun)
                return false;
        } catch (const DatabaseError &) {
            return false; // the server is out of reach, and what has failed says so
        }
        if (patience.hasExpired())
            throw Error(
                "Others keep changing the source's tables, as migrations do. A snapshot that went on reading would "
                "hold them up, so it has made way "
                + counted(attempts, "time")
                + " and now gives up. Try again when fewer changes are made, or over a faster line, where it reads "
                  "for less time. An existing database as destination needs less too: it has the schema already.");
        return true;
    });
}

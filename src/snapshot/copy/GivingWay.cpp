#include "snapshot/copy/GivingWay.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"

#include <QUuid>

using namespace std::chrono_literals;

namespace {

/// A server looks for deadlocks once somebody has waited for a second.
constexpr auto pauseBetweenLooks = 200ms;
constexpr auto longestPatience = 60s;

/// A row for each lock that the session waits for or, first, makes others wait for. Of these, logins without special
/// rights see no more than this.
constexpr auto lockWaits = R"(
SELECT own.pid = ANY (blockers)
FROM pg_catalog.pg_stat_activity own
JOIN (SELECT pid, pg_catalog.pg_blocking_pids(pid) AS blockers
      FROM (SELECT DISTINCT pid FROM pg_catalog.pg_locks WHERE NOT granted) each) waiting
     ON own.pid = waiting.pid OR own.pid = ANY (blockers)
WHERE own.application_name = '%1'
ORDER BY 1 DESC)";

/// On a slow line the session mostly idles between two statements, which a cancel would not touch.
constexpr auto endSession
    = "SELECT pg_catalog.pg_terminate_backend(pid) FROM pg_catalog.pg_stat_activity WHERE application_name = '%1'";

}

QString GivingWay::newSessionName() { return "brindle-snapshot-" + QUuid::createUuid().toString(QUuid::Id128); }

GivingWay::GivingWay(std::shared_ptr<PostgreSQLEngine> watcher, const QString &sessionName)
    : m_patience(longestPatience)
{
    if (!watcher)
        return;
    const QString question = QString(lockWaits).arg(sessionName);
    const QString end = QString(endSession).arg(sessionName);
    runOnOwnQueue([=, hasMetLocks = m_hasMetLocks, stop = m_stop.get_token()] {
        try {
            while (!stop.stop_requested()) {
                const QueryResult waits = blockFor(watcher->queryPreservingNumerics(question, stop));
                if (waits.rows->count() > 0) {
                    *hasMetLocks = true; // before the session can fail
                    if (waits.value(0, 0).asBoolean())
                        blockFor(watcher->queryPreservingNumerics(end, stop));
                }
                std::this_thread::sleep_for(pauseBetweenLooks);
            }
        } catch (const std::exception &error) {
            if (!stop.stop_requested())
                logError("LocalSnapshot", "Could not look for others who wait: " + errorMessage(error));
        }
    });
}

bool GivingWay::callsForNewAttempt()
{
    if (!m_hasMetLocks->exchange(false))
        return false;
    if (m_patience.hasExpired())
        throw Error("Others need the source's tables for themselves, as a migration does, and a snapshot would hold "
                    "them up. Try again once they have finished.");
    return true;
}

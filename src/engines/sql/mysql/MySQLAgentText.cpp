#include "engines/sql/mysql/MySQLAgentText.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPlans.h"
#include "engines/sql/mysql/MySQLTransaction.h"
#include "model/sql/SQLEffects.h"

template <typename Run> static auto withShortLockWaits(MySQLConnection &connection, Run run)
{
    connection.execute(
        QString("SET SESSION lock_wait_timeout = %1, innodb_lock_wait_timeout = %1").arg(agentsLockWait.count()));
    try {
        return run();
    } catch (const DatabaseError &error) {
        if (!connection.hasWaitedForLock())
            throw;
        throw lockIsHeld(error);
    }
}

/// In this session. Nothing is, where only tables without transactions were changed, as those of MyISAM.
static qint64 countOfRollbacks(MySQLConnection &connection)
{
    const QueryResult status = connection.execute("SHOW SESSION STATUS LIKE 'Handler_rollback'");
    return status.rowCount > 0 ? status.value(0, 1).description().toLongLong() : 0;
}

namespace MySQLAgentText {

QueryResult run(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    const qint64 earlierRollbacks = countOfRollbacks(connection);
    const auto runText = [&] { return MySQLExecution::runOneTransaction(connection, sql, stop); };
    try {
        return runWhole([&] { return connection.wasInTransaction(); },
                        [&] { return MySQLTransaction::rollBack(connection); },
                        [&] { return withShortLockWaits(connection, runText); });
    } catch (const DatabaseError &error) {
        const bool wasStopped = stop.stop_requested() && error.kind() == DatabaseError::Kind::queryFailed;
        if (!wasStopped || !maySaveChanges(sql, DatabaseType::mysql, false)
            || countOfRollbacks(connection) > earlierRollbacks)
            throw;
        throw error.after("It may have changed rows of a table without transactions, which stay changed. How many is "
                          "not known.");
    }
}

QueryPlanResult measure(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    return withShortLockWaits(connection, [&] { return MySQLPlans::measure(connection, sql, stop); });
}

}

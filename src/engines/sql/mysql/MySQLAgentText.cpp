#include "engines/sql/mysql/MySQLAgentText.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPlans.h"
#include "engines/sql/mysql/MySQLTransaction.h"

template <typename Run> static auto withShortLockWaits(MySQLConnection &connection, Run run)
{
    connection.execute(
        QString("SET SESSION lock_wait_timeout = %1, innodb_lock_wait_timeout = %1").arg(agentsLockWait.count()));
    try {
        return run();
    } catch (const DatabaseError &error) {
        if (error.sqlState() != lockNotAvailable)
            throw;
        throw lockIsHeld(error);
    }
}

namespace MySQLAgentText {

QueryResult run(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    const auto runText = [&] { return MySQLExecution::runOneTransaction(connection, sql, stop); };
    return runWhole([&] { return connection.wasInTransaction(); },
                    [&] { return MySQLTransaction::rollBack(connection); },
                    [&] { return withShortLockWaits(connection, runText); });
}

QueryPlanResult measure(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    return withShortLockWaits(connection, [&] { return MySQLPlans::measure(connection, sql, stop); });
}

}

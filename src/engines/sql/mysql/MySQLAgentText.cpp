#include "engines/sql/mysql/MySQLAgentText.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPlans.h"
#include "engines/sql/mysql/MySQLTransaction.h"

template <typename Run> static auto withShortLockWaits(MySQLConnection &connection, Run run)
{
    connection.execute(MySQLAgentText::shortenLockWaits());
    return namingLocks(run);
}

namespace MySQLAgentText {

QString shortenLockWaits()
{
    return QString("SET SESSION lock_wait_timeout = %1, innodb_lock_wait_timeout = %1").arg(agentsLockWait.count());
}

QueryResult read(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    return namingLocks([&] { return MySQLExecution::runAsTyped(connection, sql, stop); });
}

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

#include "engines/sql/mysql/MySQLAgentText.h"

#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "engines/sql/mysql/MySQLReadOnly.h"
#include "engines/sql/mysql/MySQLTransaction.h"
#include "model/sql/PlainReading.h"

/// The agents find the settings of their own session again. `settings` go along.
template <typename Run>
static auto withShortLockWaits(MySQLConnection &connection, Run run, const QStringList &settings = {})
{
    const auto restore = qScopeGuard([&connection] { connection.runQuietly(MySQLTransaction::usualPatience); });
    const QStringList statements = settings + QStringList(MySQLTransaction::shortPatience(agentsLockWait.count()));
    MySQLPipeline answers(connection, statements);
    for (qsizetype count = 0; count < statements.size(); ++count)
        answers.next();
    return namingLocks(run);
}

namespace MySQLAgentText {

QueryResult readHere(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    const auto read = [&] { return MySQLExecution::runAsTyped(connection, sql, stop); };
    // SHOW WARNINGS is about the statement before.
    if (SQLLexer::firstWord(sql, DatabaseType::mysql).isWord(u"SHOW") && plainlyReads(sql, DatabaseType::mysql))
        return read();
    requireBoundByReadOnlySession(sql);
    // It holds for one transaction, so a failure would leave it to the next statement.
    const auto end = qScopeGuard([&connection] { connection.runQuietly(MySQLTransaction::rollback); });
    return withShortLockWaits(connection, read, { "SET TRANSACTION READ ONLY" });
}

QueryResult run(MySQLConnection &connection, const QString &sql, const std::stop_token &stop)
{
    const auto runText = [&] {
        QueryResult result = MySQLExecution::runOneTransaction(connection, sql, stop);
        if (const quint64 key = connection.newKey())
            result.newKey = (result.changedRowCount > 1 ? "first key " : "new key ") + QString::number(key);
        return result;
    };
    const bool mayChoosePatience = SQLLexer::firstWord(sql, DatabaseType::mysql).isWord(u"SET");
    return runWhole([&] { return connection.wasInTransaction(); },
                    [&] { return MySQLTransaction::rollBack(connection); },
                    [&] { return mayChoosePatience ? runText() : withShortLockWaits(connection, runText); });
}

QueryPlanResult explain(MySQLConnection &connection, const QString &sql, ReadPlan readPlan, const std::stop_token &stop)
{
    return withShortLockWaits(connection, [&] { return readPlan(connection, sql, stop); });
}

}

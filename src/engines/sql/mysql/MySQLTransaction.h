#pragma once

#include "engines/sql/mysql/MySQLConnection.h"
#include "model/engine/DatabaseEngine.h"

/// Work of the program's own. Failures are thrown as DatabaseError.
namespace MySQLTransaction {

/// In place of START TRANSACTION, which would release the user's LOCK TABLES.
constexpr auto suspendingAutocommit = "SET autocommit = 0";

inline void resumeAutocommit(MySQLConnection &connection)
{
    // This would commit what could not be rolled back.
    if (!connection.wasInTransaction())
        connection.runQuietly("SET autocommit = 1");
}

// They hold over the session's completion_type: a chained transaction would release the user's LOCK TABLES too.
constexpr auto commit = "COMMIT AND NO CHAIN NO RELEASE";
constexpr auto rollback = "ROLLBACK AND NO CHAIN NO RELEASE";

/// For locks. MySQL waits for a second at least, and so does each statement under way behind the first that waits.
QString shortPatience(qint64 seconds);
/// Changes nothing when it comes twice, or the other has failed.
constexpr auto usualPatience
    = "SET SESSION lock_wait_timeout = COALESCE(CAST(@brindle_patience AS UNSIGNED), @@lock_wait_timeout), "
      "SESSION innodb_lock_wait_timeout = COALESCE(CAST(@brindle_row_patience AS UNSIGNED), "
      "@@innodb_lock_wait_timeout), "
      "@brindle_patience = NULL, @brindle_row_patience = NULL";

/// False when changes remain, as they do in tables of engines such as MyISAM.
bool rollBack(MySQLConnection &connection, const QString &command = rollback);

void run(MySQLConnection &connection, const QList<TransactionStatement> &statements, const std::stop_token &stop);

}

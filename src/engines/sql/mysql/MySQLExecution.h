#pragma once

#include "engines/sql/mysql/MySQLConnection.h"
#include "model/engine/EngineQueue.h"

/// How SQL is run on a MySQL or MariaDB session. Failures are thrown as DatabaseError.
namespace MySQLExecution {

/// To be held while the connection is busy.
[[nodiscard]] CancelOnStop cancelling(const MySQLConnection &connection, const std::stop_token &stop);

/// One that the program has written, or cares for itself.
QueryResult runStatement(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);
/// One of the user's, whose result tells of warnings too.
QueryResult runAsTyped(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);

/// What becomes of a transaction that the script has begun.
enum class AfterFailure { staysOpen, rollsBack };
QList<SQLStatementResult> runScript(MySQLConnection &connection, QStringView script, const std::stop_token &stop,
                                    AfterFailure afterFailure = AfterFailure::staysOpen);
/// The text is one statement, or begins a transaction and goes on.
QueryResult runOneTransaction(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);

}

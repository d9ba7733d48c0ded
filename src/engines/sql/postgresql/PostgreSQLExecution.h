#pragma once

#include "engines/sql/postgresql/PostgreSQLConnection.h"

#include <chrono>

/// Runs SQL of the user or of an agent as it is written, and tells what a failure has left.
namespace PostgreSQLExecution {

void requireNoTransaction(const PostgreSQLConnection &connection);
/// Leaves none open when a step fails.
void openTransaction(PostgreSQLConnection &connection, const QStringList &steps, const std::stop_token &stop);
/// For a transaction.
QString setLimit(const QString &setting, std::chrono::milliseconds limit);

QueryResult runAsWritten(PostgreSQLConnection &connection, const QString &sql, const std::stop_token &stop);
/// The transaction may have begun long before, and its next statements are refused without a word of why.
QueryResult runAsTyped(PostgreSQLConnection &connection, const QString &sql, const std::stop_token &stop);

}

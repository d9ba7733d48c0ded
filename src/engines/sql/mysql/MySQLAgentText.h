#pragma once

#include "engines/sql/mysql/MySQLConnection.h"
#include "model/engine/QueryPlan.h"

/// How the text of an agent is run that may write: it leaves no transaction open, and gives up on a lock soon.
namespace MySQLAgentText {

QueryResult run(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);
/// The plan of one statement, which really runs.
QueryPlanResult measure(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);

}

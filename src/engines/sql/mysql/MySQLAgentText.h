#pragma once

#include "engines/sql/mysql/MySQLConnection.h"
#include "model/engine/QueryPlan.h"

/// How the text of an agent is run. It gives up on a lock soon and says so.
namespace MySQLAgentText {

/// In the agents' own session. Throws `isRefusedAsReadOnly` for a text that changes something.
QueryResult readHere(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);

/// May write. It leaves no transaction open.
QueryResult run(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);
/// One of MySQLPlans.
using ReadPlan = QueryPlanResult (*)(MySQLConnection &, const QString &sql, const std::stop_token &);
QueryPlanResult explain(MySQLConnection &connection, const QString &sql, ReadPlan readPlan,
                        const std::stop_token &stop);

}

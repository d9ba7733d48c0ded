#pragma once

#include "engines/sql/mysql/MySQLConnection.h"
#include "model/engine/QueryPlan.h"

namespace MySQLPlans {

/// `opening` and `undoing` go off with the statement, and the latter is carried out however that ends.
QueryPlanResult read(MySQLConnection &connection, const QString &sql, bool analyze, const std::stop_token &stop,
                     const QString &undoing = {}, const QString &opening = {});
/// The statement really runs, and what it changes stays.
QueryPlanResult measure(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);
/// Even planning calls functions, and they may write. A read-only transaction would refuse to plan a DELETE.
QueryPlanResult readAndUndo(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);
/// In the user's session, of a statement that changes nothing.
QueryPlanResult analyzeReading(MySQLConnection &connection, const QString &sql, const std::stop_token &stop);

}

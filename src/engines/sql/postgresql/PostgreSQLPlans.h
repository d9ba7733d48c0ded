#pragma once

#include "engines/sql/postgresql/PostgreSQLTransaction.h"
#include "model/engine/DatabaseEngine.h"

namespace PostgreSQLPlans {

/// In a read-only transaction, which ends with it.
QueryPlanResult read(PostgreSQLTransaction &transaction, const QString &sql, bool analyze, const std::stop_token &stop);
/// The statement runs, and what it changes stays.
QueryPlanResult measure(PostgreSQLConnection &connection, const QString &sql, const std::stop_token &stop,
                        const QStringList &settings = {});

}

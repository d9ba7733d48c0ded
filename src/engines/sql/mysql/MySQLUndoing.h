#pragma once

#include "model/engine/TransactionStatement.h"

/// Whether ROLLBACK takes back all that the statements do, also where they write to other tables through a trigger.
namespace MySQLUndoing {

/// Of each table that they change.
QStringList queries(const QList<TransactionStatement> &statements);
bool isSure(const QueryResult &answer);

}

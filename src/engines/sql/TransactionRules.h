#pragma once

// What `executeTransaction` refuses, in the same words on every engine.

#include "model/engine/DatabaseEngine.h"

/// The engine's own transaction would commit or roll back the user's.
inline DatabaseError transactionIsOpen()
{
    return DatabaseError::queryFailed("A transaction is open on this connection. Commit it or roll it back first.");
}

/// Throws when the statement changed another number of rows than it had to.
inline void checkRowCount(const TransactionStatement &statement, qint64 changedRows)
{
    if (statement.expectedRowCount && statement.expectedRowCount != changedRows)
        throw DatabaseError::queryFailed("The row was changed or deleted meanwhile. Nothing was saved.");
}

#pragma once

#include "engines/sql/postgresql/PostgreSQLTransaction.h"

/// A read-only transaction binds SQL, but neither every command nor compiled functions, which can end sessions, hold
/// locks and open connections of their own. Inside such a transaction, this throws for a text that could get past it,
/// and sets what the text needs to be read by the server as it was read here.
void requireBoundByReadOnly(PostgreSQLTransaction &transaction, const QString &sql, const std::stop_token &stop);

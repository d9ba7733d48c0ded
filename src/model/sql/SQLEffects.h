#pragma once

#include "model/DatabaseType.h"

#include <optional>

// What a script would do, as far as its words tell.

/// "DROP", "DELETE" or "TRUNCATE": the first that is a command, and not part of a string, a name or a comment, a
/// privilege or an event. The code of PostgreSQL's DO is no mere string.
std::optional<QString> destructiveKeyword(QStringView sql, DatabaseType dialect);

/// Of a single statement, whether it is more than a query. What the functions do that a query calls is not told.
bool mayChangeData(QStringView statement, DatabaseType dialect);

/// Whether something may be saved for good before the script has ended. A function that a SELECT calls counts as
/// reading.
bool maySaveChanges(QStringView sql, DatabaseType dialect, bool isInTransaction);

/// Whether tables, views or routines may be others afterwards, or found by other names.
bool mayChangeSchema(QStringView sql, DatabaseType dialect);

#pragma once

#include "model/DatabaseType.h"

#include <optional>

// What a script would do, as far as its words tell.

/// "DROP", "DELETE" or "TRUNCATE": the first that stands outside strings, quoted names, comments and ON DELETE.
std::optional<QString> destructiveKeyword(QStringView sql, DatabaseType dialect);

/// Whether tables, views or routines may be others afterwards.
bool mayChangeSchema(QStringView sql, DatabaseType dialect);

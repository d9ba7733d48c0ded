#pragma once

#include "model/DatabaseType.h"

#include <optional>

/// "DROP", "DELETE" or "TRUNCATE": the first that stands outside strings, quoted names, comments and ON DELETE.
std::optional<QString> destructiveKeyword(QStringView sql, DatabaseType dialect);

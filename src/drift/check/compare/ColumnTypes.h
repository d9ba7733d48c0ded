#pragma once

#include "model/DatabaseType.h"

/// Strictly, two spellings of one type agree. Otherwise sizes do not count either, and types agree that ORMs use for
/// the same kind of field on this server.
bool typesAgree(const QString &declared, const QString &live, DatabaseType databaseType, bool isStrict);

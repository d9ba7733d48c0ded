#pragma once

#include "model/sql/SQLLexer.h"

/// Whether a statement does nothing but read, for all that its words tell. It must be of a known kind, and so must each
/// function that it calls: whatever is not known says no.
bool plainlyReads(const QList<SQLToken> &statement, DatabaseType dialect);
/// Each of its statements, of which there must be one.
bool plainlyReads(QStringView sql, DatabaseType dialect);
/// Whether each function that it calls is known to be harmless.
bool callsOnlyKnown(const QList<SQLToken> &statement, DatabaseType dialect);

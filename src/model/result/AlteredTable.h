#pragma once

#include "model/result/QueryResult.h"

/// The rows of a table under the columns that it had before, since somebody may have altered it meanwhile. Those that it
/// has no more hold NULL.
QueryResult underColumns(const QList<ColumnInfo> &before, const QueryResult &now);

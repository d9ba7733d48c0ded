#pragma once

#include "model/SchemaInfo.h"

/// Whether a question speaks of the query last run: as "this", "it" or "my query", or after a failure by asking why.
bool speaksOfLastQuery(const QString &question, const SchemaInfo &schema, bool hasFailed);

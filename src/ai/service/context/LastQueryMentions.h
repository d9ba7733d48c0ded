#pragma once

#include "model/SchemaInfo.h"

/// Whether a question speaks of "my query".
bool namesLastQuery(const QString &question);
/// Whether a question that follows the query speaks of it as "this" or "it", or after a failure asks why.
bool pointsAtLastQuery(const QString &question, const SchemaInfo &schema, bool hasFailed);

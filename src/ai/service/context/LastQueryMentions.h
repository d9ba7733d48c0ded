#pragma once

#include "model/SchemaInfo.h"

/// What has happened since the query last run began.
struct LastRun {
    bool hasFailed = false;
    /// Neither a question nor an answer about anything else has come between, so "it" is the query.
    bool isTheTopic = false;
};

/// Whether a question speaks of the query last run: by name, as "this" or "it", or of its failure.
bool speaksOfLastQuery(const QString &question, const SchemaInfo &schema, LastRun run);

#pragma once

#include "engines/mongo/shell/MongoRequest.h"

// Commands as Extended JSON. The texts of a request go in as they were written, once they are known to be JSON, so
// their keys keep their order and their numbers their digits. Both throw DatabaseError.

QString makeDistinctCommand(const MongoRequest::Distinct &request);

/// A verbosity that the request names itself holds over `verbosity`.
QString makeExplainCommand(const MongoRequest &request, ExplainVerbosity verbosity);

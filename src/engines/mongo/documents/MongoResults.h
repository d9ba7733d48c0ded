#pragma once

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "model/result/QueryResult.h"

/// One row for each document and one column for each top-level field name. A column has the type of its first value
/// that is not null, else "any".
QueryResult makeQueryResult(const MongoDocuments &documents, double executionTime = 0);

/// One row for each of the "values" in the reply to a `distinct`.
QueryResult makeDistinctResult(const QString &field, const MongoBSONDocument &reply);

#pragma once

#include "model/SchemaInfo.h"

#include <QFuture>
#include <stop_token>

class PostgreSQLEngine;

/// The schema as a snapshot follows it: a table that INHERITS from another also has that table's foreign keys. The
/// server does not hand them down, yet whoever asks for a customer's payments expects those of the heirs too.
QFuture<SchemaInfo> fetchSchemaWithInheritedKeys(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop = {});

#pragma once

#include "model/SchemaInfo.h"

#include <QFuture>
#include <stop_token>

class PostgreSQLEngine;

/// The schema as a snapshot follows it. A table that INHERITS from another also has that table's foreign keys: the
/// server does not hand them down, yet whoever asks for a customer's payments expects those of the heirs too. The
/// tables of extensions are missing, since the same extension fills them in the copy. Those that the login may not read
/// have foreign keys, but no columns.
QFuture<SchemaInfo> fetchSnapshotSchema(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop = {});

#pragma once

#include "model/DatabaseType.h"

/// A hint for the reader of a proposed statement. What may run is decided elsewhere.
enum class StatementSafety { safe, unclear, moderate, dangerous };

/// `safe` plainly reads, `moderate` changes data, `dangerous` the schema, and everything else is `unclear`; the worst
/// statement counts. `mongodb` reads shell commands.
StatementSafety classifyStatement(const QString &text, DatabaseType dialect);

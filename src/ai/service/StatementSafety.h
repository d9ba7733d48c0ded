#pragma once

#include "model/DatabaseType.h"

/// A hint for the reader of a proposed statement. What may run is decided elsewhere.
enum class StatementSafety { safe, moderate, dangerous };

/// `moderate` changes data, `dangerous` the schema; the worst statement counts. `mongodb` reads shell commands.
StatementSafety classifyStatement(const QString &text, DatabaseType dialect);

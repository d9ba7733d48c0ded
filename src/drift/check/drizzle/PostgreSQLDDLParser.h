#pragma once

#include "model/SchemaInfo.h"

namespace PostgreSQLDDLParser {

/// The tables that drizzle-kit's export creates, by schema and name, and spelled as the catalog will report them.
/// A statement that is neither understood nor known to be of no concern throws PostgreSQLDDLParserError, so that
/// nothing is ever compared with half a schema.
QList<TableInfo> parseSchema(const QString &sql);

}

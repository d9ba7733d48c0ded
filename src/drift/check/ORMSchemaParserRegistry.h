#pragma once

#include "drift/check/ORMSchemaParser.h"

namespace ORMSchemaParserRegistry {

/// By the ORM's exact name; null for any other.
const ORMSchemaParser *parser(const QString &ormName);

/// The tables that the ORM keeps for itself.
QSet<QString> internalTables(const QString &ormName);

}

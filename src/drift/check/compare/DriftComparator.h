#pragma once

#include "drift/check/DriftResult.h"
#include "drift/check/ORMSchemaInfo.h"
#include "model/DatabaseType.h"

namespace DriftComparator {

/// First the tables of one side only, then table by table the columns, indexes and foreign keys. May run on any thread.
DriftResult compare(const ORMSchemaInfo &orm, const SchemaInfo &live, DatabaseType databaseType);

}

#pragma once

#include "drift/check/ORMSchemaParser.h"
#include "drift/check/typeorm/DecoratedClass.h"

namespace typeorm {

// Both refuse what would be modelled wrongly.

/// The schema of the entities that name none.
QString dataSourceSchema(const ORMProject &project);

void checkSupported(const DecoratedClass &decorated);

}

#pragma once

#include "drift/check/typeorm/DecoratedClass.h"
#include "drift/check/typeorm/Naming.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

namespace typeorm {

struct ParsedColumn {
    ColumnDefinition column;
    bool isUnique = false;
};

/// Nothing for a member without a column decorator.
std::optional<ParsedColumn> parseColumn(const Member &member, const Naming &naming, DatabaseType dialect);

}

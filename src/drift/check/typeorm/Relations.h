#pragma once

#include "drift/check/typeorm/ParsedEntity.h"

namespace typeorm {

using EntitiesByName = QHash<QString, const ParsedEntity *>;

struct Junction {
    /// Only its name, unless it is synchronized.
    TableInfo table;
    bool isSynchronized = true;
};

// Both refuse a relation that cannot be mapped without guessing.

/// Gives the entity the columns and keys of its many-to-one relations, and of the one-to-one relations that it owns.
void resolveRelations(ParsedEntity &entity, const EntitiesByName &entities);

/// One for each many-to-many relation that the entity owns.
QList<Junction> junctionTables(const ParsedEntity &entity, const EntitiesByName &entities);

}

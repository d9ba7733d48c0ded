#pragma once

#include "drift/check/typeorm/ParsedEntity.h"

namespace typeorm {

/// Null for a name that several entities share.
using EntitiesByName = QHash<QString, const ParsedEntity *>;

struct Junction {
    TableInfo table;
    /// Empty for a table that is fully known.
    QString partlyKnownBecause;
    bool isSynchronized = true;
    /// Else only the start of its name is known.
    bool isNamed = true;
};

/// Gives the entity the columns and keys of its many-to-one relations, and of the one-to-one relations that it owns.
void resolveRelations(ParsedEntity &entity, const EntitiesByName &entities, const Naming &naming);

/// One for each many-to-many relation that the entity owns.
QList<Junction> junctionTables(const ParsedEntity &entity, const EntitiesByName &entities, const Naming &naming);

}

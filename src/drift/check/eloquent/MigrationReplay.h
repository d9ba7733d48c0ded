#pragma once

#include "drift/check/eloquent/SchemaDraft.h"
#include "drift/check/source/SourceToken.h"

namespace eloquent {

/// Does to the draft what the migration's `up` does to a database; without an `up`, what its whole text does.
/// Throws Unknowable.
void applyMigration(SourceTokens file, SchemaDraft &schema);

}

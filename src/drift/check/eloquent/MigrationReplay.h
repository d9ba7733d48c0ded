#pragma once

#include "drift/check/eloquent/SchemaDraft.h"
#include "drift/check/source/SourceCode.h"

namespace eloquent {

/// Does to the draft what the migration's `up` does to a database; without an `up`, what its whole text does.
/// Throws Unknowable where more than one table is at stake.
void applyMigration(const SourceCode &file, SchemaDraft &schema);

}

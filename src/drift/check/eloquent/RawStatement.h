#pragma once

#include "drift/check/eloquent/SchemaDraft.h"

namespace eloquent {

/// Does to the draft what is sure of an SQL statement that a migration runs, and concedes the rest. An unknown piece of
/// the text is an `Evaluator::gap`. The reason is that of the tables which it leaves partly known.
void applyStatement(const QString &sql, SchemaDraft &schema, const QString &reason);

}

#pragma once

#include "drift/check/eloquent/Evaluator.h"
#include "drift/check/eloquent/MethodCall.h"
#include "model/DatabaseType.h"

namespace eloquent {

/// The SQL type of the column that the chain declares.
QString columnType(const CallChain &chain, DatabaseType dialect);

/// `id()`, `increments('id')`, `integer('id', true)`, `->autoIncrement()`
bool declaresOwnKey(const CallChain &chain);

/// The argument of `->default(…)` as a canonical default.
std::optional<QString> columnDefault(SourceTokens value, const Evaluator &evaluator);

}

#pragma once

#include "model/result/DatabaseValue.h"

/// What a column that is declared so gives back once the value was stored there. SQLite converts by the letters of the
/// type's name: STRING makes 4711 of '04711', and INTEGER keeps 'two' as a text.
DatabaseValue storedBySQLite(const DatabaseValue &value, const QString &declaredType);

#pragma once

#include "model/DatabaseType.h"

#include <optional>

/// Whether the text ends with a word that formatting writes in upper case. Behind a full stop it is a name.
bool endsWithKeyword(QStringView text);

/// Changes nothing else, and nothing in literals, quoted names and comments. While the server is unknown, what any
/// server would take for one of those is left alone.
QString withUpperCaseKeywords(const QString &sql, std::optional<DatabaseType> dialect);

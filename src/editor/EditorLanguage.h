#pragma once

#include "model/DatabaseType.h"

enum class EditorLanguage { sql, mongoShell };

/// Whose quotes and comments an editor assumes until it is told the server.
constexpr DatabaseType assumedDialect(EditorLanguage language)
{
    return language == EditorLanguage::sql ? DatabaseType::postgresql : DatabaseType::mongodb;
}

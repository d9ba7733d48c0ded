#pragma once

#include "platform/RawValue.h"

enum class DatabaseType { postgresql, mysql, sqlite, mongodb };
constexpr auto rawValues(DatabaseType) { return std::array { "postgresql", "mysql", "sqlite", "mongodb" }; }

inline QString displayName(DatabaseType type)
{
    return std::array { "PostgreSQL", "MySQL", "SQLite", "MongoDB" }.at(size_t(type));
}

/// 0 for SQLite.
constexpr int defaultPort(DatabaseType type) { return std::array { 5432, 3306, 0, 27017 }.at(size_t(type)); }

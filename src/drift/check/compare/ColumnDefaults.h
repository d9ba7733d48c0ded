#pragma once

#include "model/SchemaInfo.h"

/// A default as an item shows it.
std::optional<QString> normalizedDefault(const std::optional<QString> &expression, bool isStrict);

bool defaultsAgree(const ColumnDefinition &declared, const ColumnDefinition &live, bool isStrict);

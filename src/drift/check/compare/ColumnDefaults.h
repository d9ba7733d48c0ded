#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

QString shownDefault(const ColumnDefinition &column, bool isStrict);

bool defaultsAgree(const ColumnDefinition &declared, const ColumnDefinition &live, DatabaseType databaseType,
                   bool isStrict);

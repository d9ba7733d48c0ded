#pragma once

#include "drift/check/source/SourceToken.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// The text of a string or a symbol: "users", :users.
std::optional<QString> rubyName(SourceTokens tokens);

/// The column of `t.TYPE "NAME", OPTIONS`.
ColumnDefinition railsColumn(const QString &name, QString type, const SourceArguments &options, DatabaseType dialect);

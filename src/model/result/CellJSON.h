#pragma once

#include "model/result/QueryResult.h"

/// The text of a cell that holds JSON, exactly as stored: a `json` value, any text of a JSON column, or a text that is
/// a JSON object or array.
std::optional<QString> jsonText(const ColumnInfo &column, const DatabaseValue &value);

/// Whether the UTF-8 text is one valid JSON object or array.
bool isJSONContainer(std::string_view text);

#include "model/result/CellJSON.h"

#include "platform/json/Json.h"

std::optional<QString> jsonText(const ColumnInfo &column, const DatabaseValue &value)
{
    if (value.kind() == DatabaseValue::Kind::json)
        return value.asText();
    if (value.kind() != DatabaseValue::Kind::text)
        return std::nullopt;
    const QString type = column.dataType.trimmed().toLower();
    if (type == "json" || type == "jsonb" || isJSONContainer(value.asText().trimmed().toStdString()))
        return value.asText();
    return std::nullopt;
}

bool isJSONContainer(std::string_view text)
{
    const size_t start = text.find_first_not_of(" \t\r\n");
    // The parser takes a NUL for the end of the text.
    return start != text.npos && (text[start] == '{' || text[start] == '[') && text.find('\0') == text.npos
        && Json::accept(text);
}

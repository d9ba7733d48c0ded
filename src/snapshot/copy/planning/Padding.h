#pragma once

#include "model/SchemaInfo.h"
#include "model/result/DatabaseValue.h"

// The blanks that fill a character(n) are no part of its value: as a key it equals the varchar that has none.

inline bool isPadded(const ColumnDefinition *column) { return column && column->underlyingDataType == "character"; }

inline DatabaseValue withoutPadding(const DatabaseValue &value)
{
    if (value.kind() != DatabaseValue::Kind::text)
        return value;
    QString text = value.asText();
    while (text.endsWith(' '))
        text.chop(1);
    return DatabaseValue::text(text);
}

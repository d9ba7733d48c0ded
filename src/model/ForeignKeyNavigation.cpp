#include "model/ForeignKeyNavigation.h"

#include <cmath>

std::optional<ForeignKeyNavigation> ForeignKeyNavigation::resolve(const TableInfo &table, const QString &columnName,
                                                                  const DatabaseValue &value)
{
    using enum DatabaseValue::Kind;
    const auto kind = value.kind();
    const auto key = std::ranges::find(table.foreignKeys, columnName, &ForeignKeyInfo::sourceColumn);
    if (key == table.foreignKeys.end() || kind == null || kind == date || kind == data || kind == array)
        return std::nullopt;
    // Without quotes, "nan" and "inf" would be the names of columns.
    const bool isNumeric = kind == integer || kind == boolean || (kind == double_ && std::isfinite(value.asDouble()));
    return ForeignKeyNavigation { key->referencedTable, key->referencedSchema.value_or(table.schema),
                                  key->referencedColumn, value.description(), isNumeric };
}

#pragma once

#include "model/DatabaseValue.h"
#include "model/SchemaInfo.h"

/// Where a cell of a foreign-key column points to.
struct ForeignKeyNavigation {
    QString targetTable;
    QString targetSchema;
    QString targetColumn;
    /// The cell's value, to be compared with the target column.
    QString filterValueDisplay;
    /// The value may stand in SQL without quotes.
    bool filterIsNumeric = false;

    /// By the first foreign key of the column. Nothing for NULL, dates, bytes and arrays.
    static std::optional<ForeignKeyNavigation> resolve(const TableInfo &table, const QString &columnName,
                                                       const DatabaseValue &value);

    bool operator==(const ForeignKeyNavigation &) const = default;
};

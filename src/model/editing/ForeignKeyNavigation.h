#pragma once

#include "model/editing/SQLMutationBuilder.h"

#include <functional>

/// The table's foreign keys, each with all its column pairs.
QList<QList<ForeignKeyInfo>> wholeForeignKeys(const TableInfo &table);

/// The row that a cell of a foreign-key column points to.
struct ForeignKeyNavigation {
    /// As far as the key tells: its name, and the columns of `key` with the types of those that point to them.
    TableInfo target;
    /// The target's columns, and the values that they must have.
    QList<ColumnValue> key;

    /// By the first foreign key of the column, with all the columns of that key. `valueOf` gives the cells of the row
    /// by their column's name. Nothing for NULL.
    static std::optional<ForeignKeyNavigation> resolve(const TableInfo &table, const QString &columnName,
                                                       const std::function<DatabaseValue(const QString &)> &valueOf);

    /// In SQL, without WHERE.
    QString condition(DatabaseType type) const;
    QString query(DatabaseType type) const;
};

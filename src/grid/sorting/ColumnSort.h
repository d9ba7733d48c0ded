#pragma once

#include <QString>

enum class SortDirection { ascending, descending };
enum class NullOrder { databaseDefault, first, last };

/// One sort key. In a list of them the first is the most significant.
struct ColumnSort {
    QString columnName;
    SortDirection direction = SortDirection::ascending;
    NullOrder nullOrder = NullOrder::databaseDefault;

    bool operator==(const ColumnSort &) const = default;
};

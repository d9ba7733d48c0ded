#pragma once

#include <QString>

/// Which page of a table is shown.
struct PaginationState {
    /// Counted from 1.
    qint64 currentPage = 1;
    /// At least 1.
    qint64 pageSize = 200;
    /// The rows that match the filters, as last counted.
    qint64 totalRows = 0;

    /// The number of rows before this page.
    qint64 offset() const { return (currentPage - 1) * pageSize; }
    /// At least 1.
    qint64 totalPages() const;
    /// "201-400 of 450", or "No rows".
    QString rangeLabel() const;

    bool operator==(const PaginationState &) const = default;
};

#pragma once

#include "tablemode/paging/PaginationState.h"

/// Where the shown page stands. Counting a large table takes long, and the user pages on meanwhile.
struct PagePosition {
    PaginationState pagination;
    /// Until then `pagination.totalRows` means nothing.
    bool isCounted = false;
    /// 0 until the page has arrived.
    qint64 loadedRows = 0;
    /// Why it will not be counted; mostly empty.
    QString countFailure {};

    bool hasAllRowsOnOnePage() const { return isCounted && pagination.totalPages() == 1; }
    /// The last page that is known or likely to have rows.
    qint64 lastPage() const;
    /// "201-400 of 450", and "201-400 of …" before the count, or with the reason why there is none.
    QString rangeLabel() const;
    /// "Page 2/3", and "Page 2" before the count.
    QString pageLabel() const;
};

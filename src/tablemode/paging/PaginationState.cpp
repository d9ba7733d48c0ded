/*
 * Works out the page count and the row range from the total.
 */
#include "tablemode/paging/PaginationState.h"

#include <algorithm>

// 400 rows at 200 give 399 / 200 + 1 = 2.
qint64 PaginationState::totalPages() const { return totalRows < 1 ? 1 : (totalRows - 1) / pageSize + 1; }

QString PaginationState::rangeLabel() const
{
    if (totalRows < 1)
        return "No rows";
    return QString("%1-%2 of %3").arg(offset() + 1).arg(std::min(totalRows, offset() + pageSize)).arg(totalRows);
}

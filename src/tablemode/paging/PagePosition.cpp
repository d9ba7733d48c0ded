/*
 * Tells how far the user can page and what the labels say, from the total once it is counted and
 * from the loaded rows until then.
 */
#include "tablemode/paging/PagePosition.h"

qint64 PagePosition::lastPage() const
{
    if (isCounted)
        return pagination.totalPages();
    // A full page may have a successor: 200 of 200 rows on page 2 give 3, but 50 give 2.
    return pagination.currentPage + (loadedRows == pagination.pageSize ? 1 : 0);
}

QString PagePosition::rangeLabel() const
{
    if (isCounted)
        return pagination.rangeLabel();
    if (loadedRows == 0)
        return {};
    const QString range = QString("%1-%2 of …").arg(pagination.offset() + 1).arg(pagination.offset() + loadedRows);
    return countFailure.isEmpty() ? range : range + "  The rows could not be counted: " + countFailure;
}

QString PagePosition::pageLabel() const
{
    const QString page = QString("Page %1").arg(pagination.currentPage);
    return isCounted ? page + '/' + QString::number(pagination.totalPages()) : page;
}

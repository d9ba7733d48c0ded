/*
 * Each change of filters, sorts, page size or engine ends in showPage, which launches fetchPage.
 * Once the page is there, learnFromPage takes the total from it if it can; otherwise awaitCount
 * waits for the server's count. Both coroutines run under a stop token from m_request. After a
 * wait they test it before they touch shared state such as m_position, which may belong to a newer
 * request by then. m_query holds what is asked, m_position what is known of the answer.
 */
#include "tablemode/paging/TablePager.h"

#include "model/engine/SessionWork.h"
#include "platform/waiting/Stopping.h"
#include "tablemode/browser/BrowsedRows.h"
#include "tablemode/filter/FilterSQL.h"

void TablePager::load(const TableInfo &table, std::shared_ptr<SQLDatabaseEngine> engine, const QString &initialFilter)
{
    m_query = { .filters = { .combinator = m_query.filters.combinator, .initialFilter = initialFilter.trimmed() } };
    m_workingSorts.clear();
    m_position = {};
    setEngine(std::move(engine), table);
}

void TablePager::setEngine(std::shared_ptr<SQLDatabaseEngine> engine, const TableInfo &table)
{
    m_engine = std::move(engine);
    m_query.table = table;
    m_query.databaseType = m_engine->databaseType();
    // A column that was dropped would fail every page from now on.
    if (!table.columns.isEmpty())
        m_query.sorts.removeIf([&table](const ColumnSort &sort) { return !table.column(sort.columnName); });
    refresh();
}

void TablePager::applyFilters(const FilterSet &filters)
{
    const QString former = m_query.whereClause();
    m_query.filters = filters;
    // An old total still holds if the condition reads the same; `&=` can only take the count away,
    // never declare one.
    m_position.isCounted &= m_query.whereClause() == former;
    m_needsCount = true;
    showPage(1);
}

void TablePager::setSorts(const QList<ColumnSort> &sorts)
{
    m_query.sorts = sorts;
    m_query.isReadInParts = true;
    showPage(1, true);
}

// While a page loads without a count, loadedRows is 0, so the current page is the last one within
// reach.
void TablePager::goToPage(qint64 page) { showPage(std::clamp<qint64>(page, 1, m_position.lastPage())); }

void TablePager::setPageSize(qint64 pageSize)
{
    m_position.pagination.pageSize = pageSize;
    showPage(1);
}

void TablePager::refresh()
{
    m_needsCount = true;
    showPage(m_position.pagination.currentPage, true);
}

void TablePager::refreshAfterUpdate(const std::optional<QueryResult> &shown)
{
    m_needsCount |= !m_query.whereClause().isEmpty();
    showPage(m_position.pagination.currentPage, true, shown);
}

void TablePager::setCountingPaused(bool isPaused)
{
    // During a page fetch only the flag changes; it is read again once the page has arrived.
    if (std::exchange(m_isCountingPaused, isPaused) == isPaused || isFetchingPage())
        return;
    m_request.stop();
    countIfNeeded();
}

void TablePager::stop()
{
    // Read first, since setActivity overwrites it. A stopped count reports no failure and leaves
    // m_needsCount set.
    const bool wasFetchingPage = isFetchingPage();
    if (wasFetchingPage && !m_isWaiting)
        m_engine->work().noteStop();
    m_request.stop();
    setActivity(Activity::none);
    if (wasFetchingPage)
        emit pageFailed(DatabaseError::queryCancelled().message());
}

void TablePager::showPage(qint64 page, bool keepColumns, const std::optional<QueryResult> &shown)
{
    m_position.pagination.currentPage = page;
    m_position.loadedRows = 0;
    m_position.countFailure.clear();
    launch(fetchPage(keepColumns, shown));
}

// `shown` is copied into the coroutine, which may outlive what the caller's reference points to.
QCoro::Task<> TablePager::fetchPage(bool keepColumns, std::optional<QueryResult> shown)
{
    const std::stop_token stop = m_request.begin();
    if (const auto reason = whyNotFilterable(m_query.filters, m_query.table, m_query.databaseType))
        co_return fail(*reason);
    const QString sql = m_query.pageSQL(m_position.pagination);
    m_isWaiting = m_engine->work().awaitTurn(this, stop, [this] {
        m_isWaiting = false;
        emit changed();
    });
    setActivity(Activity::fetchingPage);
    // A page of a view or a filter may tell the number long before a count would, and alone.
    const bool isWholeTable = !m_query.table.isView() && m_query.whereClause().isEmpty();
    const bool isToBeCounted = isWholeTable && m_needsCount && !m_isCountingPaused;
    try {
        const FetchedPage page = co_await awaitFor(this, m_query.fetchPage(*m_engine, m_position, stop, isToBeCounted));
        QueryResult rows = page.rows;
        if (shown)
            rows = co_await awaitFor(
                this, BrowsedRows::inPlacesOf(*shown, { m_query.table, rows, rows.rows->count() }, m_engine, stop));
        if (stop.stop_requested())
            co_return;
        m_workingSorts = m_query.sorts;
        learnFromPage(page.rows.rows->count());
        emit pageArrived(page.rows, rows, sql, keepColumns);
        if (page.count.isValid() && !stop.stop_requested())
            launch(awaitCount(page.count, stop));
        else
            countIfNeeded();
    } catch (const DatabaseError &error) {
        if (stop.stop_requested())
            co_return;
        // The same page is asked for again, so learnFromRefusal has to answer false in the end, or
        // this would never stop.
        if (m_query.learnFromRefusal(error))
            co_return showPage(m_position.pagination.currentPage, keepColumns, shown);
        fail(error.message());
    }
}

void TablePager::fail(const QString &message)
{
    m_request.stop(); // the count
    // Sorts that have not yet brought a page are dropped; those that have brought one stay.
    if (m_query.sorts != m_workingSorts)
        m_query.sorts.clear();
    m_position.isCounted = false;
    // No count follows a failed page. The next page to arrive sets this again unless it tells the
    // total itself.
    m_needsCount = false;
    setActivity(Activity::none);
    emit pageFailed(message);
}

void TablePager::learnFromPage(qint64 loadedRows)
{
    const PaginationState &pagination = m_position.pagination;
    const qint64 rowsSoFar = pagination.offset() + loadedRows;
    // An empty page after the first tells only that the rows end before it, not how many there
    // are.
    const bool isPastTheEnd = loadedRows == 0 && pagination.currentPage > 1;
    m_position.loadedRows = loadedRows;
    if (isPastTheEnd || rowsSoFar > pagination.totalRows)
        m_position.isCounted = false;
    m_needsCount |= !m_position.isCounted;
    // Comes last, as setTotal clears m_needsCount. A short page ends the table: 50 rows on page 3
    // at 200 give 400 + 50 = 450.
    if (loadedRows < pagination.pageSize && !isPastTheEnd)
        setTotal(rowsSoFar);
}

void TablePager::countIfNeeded()
{
    if (!m_needsCount || m_isCountingPaused)
        return setActivity(Activity::none);
    const std::stop_token stop = m_request.begin();
    launch(awaitCount(m_engine->executeOwnQuery(m_query.countSQL(), stop), stop));
}

QCoro::Task<> TablePager::awaitCount(QFuture<QueryResult> answer, std::stop_token stop)
{
    if (!m_needsCount || m_isCountingPaused) {
        setActivity(Activity::none);
        // A stop takes the server longer than most counts.
        if (!m_isCountingPaused)
            co_await awaitFor(this, waitAtMost(QFuture<void>(answer), std::chrono::seconds(1), {}));
        // A newer request may have begun during the wait, and the stop would hit that one.
        if (!stop.stop_requested())
            m_request.stop();
        co_return;
    }
    setActivity(Activity::counting);
    try {
        const QueryResult count = co_await awaitFor(this, answer);
        if (stop.stop_requested())
            co_return;
        setTotal(count.rows->count() ? count.value(0, 0).description().toLongLong() : 0);
        // The count may show that the page lies behind the end: with 450 rows at 200, page 4 gives
        // way to page 3.
        if (m_position.pagination.currentPage > m_position.lastPage())
            showPage(m_position.lastPage());
        else
            setActivity(Activity::none);
    } catch (const DatabaseError &error) {
        if (stop.stop_requested())
            co_return;
        // m_needsCount stays set, so the next page that arrives leads to another try.
        m_position.countFailure = error.message();
        setActivity(Activity::none);
    }
}

// Emits nothing itself: `changed` comes with the setActivity that follows.
void TablePager::setTotal(qint64 totalRows)
{
    m_position.pagination.totalRows = totalRows;
    m_position.isCounted = true;
    m_needsCount = false;
}

void TablePager::setActivity(Activity activity)
{
    m_activity = activity;
    emit changed();
}

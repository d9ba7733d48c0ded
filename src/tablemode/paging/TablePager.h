#pragma once

#include "model/engine/DatabaseEngine.h"
#include "platform/waiting/LatestRequest.h"
#include "tablemode/paging/PagePosition.h"
#include "tablemode/paging/TableQuery.h"

#include <QCoroTask>
#include <QObject>

/// Fetches one table page by page and counts its rows. Only the newest request is answered.
///
/// An engine does one thing at a time, so the count always gives way: it comes behind the page, and the next request for a
/// page stops it on the server.
class TablePager final : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    /// Starts over at the first page; only the filters' combinator stays. All that follows needs a table loaded.
    void load(const TableInfo &table, std::shared_ptr<SQLDatabaseEngine> engine, const QString &initialFilter);
    /// The same table after a reconnect or a change of the schema. Page, filters and sorts stay.
    void setEngine(std::shared_ptr<SQLDatabaseEngine> engine, const TableInfo &table);

    const std::shared_ptr<SQLDatabaseEngine> &engine() const { return m_engine; }
    const TableQuery &query() const { return m_query; }
    const PagePosition &position() const { return m_position; }
    bool isFetchingPage() const { return m_activity == Activity::fetchingPage; }
    bool isBusy() const { return m_activity != Activity::none; }
    /// The page comes after what the user has asked of the session before.
    bool isWaiting() const { return isFetchingPage() && m_isWaiting; }

    void applyFilters(const FilterSet &filters);
    void setSorts(const QList<ColumnSort> &sorts);
    /// Stays within the pages that there are.
    void goToPage(qint64 page);
    void setPageSize(qint64 pageSize);
    /// Fetches the page and counts again.
    void refresh();
    /// Counts again only where a changed row may have left the filter. What is shown of the page stays where it lies.
    void refreshAfterUpdate(const std::optional<QueryResult> &shown = {});

    /// While paused, no count holds the connection that others are waiting for.
    void setCountingPaused(bool isPaused);
    void stop();

signals:
    /// Position or activity.
    void changed();
    /// `shown` also has the rows that have left the page but stay where they lie. `keepColumns`: these are the rows of
    /// before, sorted anew or fetched again.
    void pageArrived(const QueryResult &page, const QueryResult &shown, const QString &sql, bool keepColumns);
    /// If new sorts may be the cause, they are gone by now: nothing else could remove them.
    void pageFailed(const QString &message);

private:
    enum class Activity { none, fetchingPage, counting };

    void showPage(qint64 page, bool keepColumns = false, const std::optional<QueryResult> &shown = {});
    QCoro::Task<> fetchPage(bool keepColumns, std::optional<QueryResult> shown);
    void fail(const QString &message);
    void learnFromPage(qint64 loadedRows);
    void countIfNeeded();
    /// Until the page itself has told the number.
    QCoro::Task<> awaitCount(QFuture<QueryResult> answer, std::stop_token stop);
    void setTotal(qint64 totalRows);
    void setActivity(Activity activity);

    std::shared_ptr<SQLDatabaseEngine> m_engine;
    TableQuery m_query;
    QList<ColumnSort> m_workingSorts;
    PagePosition m_position;
    LatestRequest m_request;
    Activity m_activity = Activity::none;
    bool m_isWaiting = false;
    bool m_needsCount = false;
    bool m_isCountingPaused = false;
};

/*
 * Turns a table with its filters and sorts into SELECT and COUNT statements, and fetches one page
 * of rows through the engine. fetchPage hands copies to the coroutine fetch, which tries a
 * narrower query where it can and runs the whole one if that does not fill the page. After the
 * server has refused a statement, learnFromRefusal clears one of two flags, so that the next
 * attempt is built differently.
 */
#include "tablemode/paging/TableQuery.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/SessionWork.h"
#include "platform/waiting/Await.h"
#include "tablemode/filter/FilterSQL.h"
#include "tablemode/paging/PageOrder.h"
#include "tablemode/paging/PageReach.h"

// Takes its parameters by value: they live in the coroutine's frame, so neither the TableQuery nor
// the caller's engine reference has to outlast the wait.
static QCoro::Task<FetchedPage> fetch(TableQuery query, std::shared_ptr<SQLDatabaseEngine> engine,
                                      PagePosition position, std::stop_token stop, QString countSQL)
{
    const PaginationState &pagination = position.pagination;
    QFuture<QueryResult> count;
    const auto execute = [&](const PageQuery &page) {
        const auto request = [&] {
            const PageAnswers answers = engine->executePage(page, stop);
            count = answers.count;
            return answers.page;
        };
        return asTask(engine->work().requestForUser(request, RequestOwner::view));
    };
    auto part = query.isReadInParts && !position.hasAllRowsOnOnePage() ? withoutNull(query) : std::nullopt;
    if (part && takesMoreThanAnIndex(*part)) {
        const QString reach = pageReachSQL(*part, pagination);
        const QueryResult last = reach.isEmpty() ? QueryResult() : co_await execute({ reach });
        part = last.rows->count() == 1 ? std::optional(withinReach(query, last.value(0, 0))) : std::nullopt;
    }
    if (part) { // without a count, behind which a further page would have to wait
        const QueryResult page = co_await execute({ part->pageSQL(pagination) });
        // Only a full page can do without the rows left out. With a page size of 100, 40 rows here
        // mean that the whole query has to run after all.
        if (page.rows->count() == pagination.pageSize)
            co_return FetchedPage { page, {} };
    }
    PageQuery page { query.pageSQL(pagination), countSQL };
    if (pageOrder(query).isEmpty())
        page.inStoredOrderOf = query.table.kind;
    const QueryResult rows = co_await execute(page);
    co_return FetchedPage { rows, count };
}

QString TableQuery::whereClause() const { return combinedWhereClause(filters, table, databaseType); }

QString TableQuery::fromClause() const
{
    const QString where = whereClause();
    return "FROM " + SQLMutationBuilder(databaseType).qualifiedTableName(table.schema, table.name)
        + (where.isEmpty() ? "" : ' ' + where);
}

QString TableQuery::pageSQL(const PaginationState &pagination) const
{
    // pageOrder has to bring its own leading space. arg() works on the last part alone, so a %1
    // within a filter stays as it is.
    return "SELECT * " + fromClause() + pageOrder(*this)
        + QString(" LIMIT %1 OFFSET %2").arg(pagination.pageSize).arg(pagination.offset());
}

QCoro::Task<FetchedPage> TableQuery::fetchPage(SQLDatabaseEngine &engine, const PagePosition &position,
                                               std::stop_token stop, bool isToBeCounted) const
{
    return fetch(*this, std::static_pointer_cast<SQLDatabaseEngine>(engine.shared_from_this()), position,
                 std::move(stop), isToBeCounted ? countSQL() : QString());
}

QString TableQuery::countSQL() const { return "SELECT COUNT(*) " + fromClause(); }

bool TableQuery::learnFromRefusal(const DatabaseError &error)
{
    // Compressed chunks have none, and who may read the columns alone may not read them.
    constexpr auto invalidColumnReference = "42P10", insufficientPrivilege = "42501";
    const bool isOfAddress = error.sqlState() == invalidColumnReference || error.sqlState() == insufficientPrivilege;
    // exchange gives the former value, so a flag counts as news only once. A first 42P10 drops the
    // row addresses; a second one falls through to the reading in parts.
    if (isOfAddress && std::exchange(hasRowAddresses, false))
        return true;
    return error.kind() == DatabaseError::Kind::queryFailed && withoutNull(*this)
        && std::exchange(isReadInParts, false);
}

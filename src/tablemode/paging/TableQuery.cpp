#include "tablemode/paging/TableQuery.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/SessionWork.h"
#include "platform/waiting/Await.h"
#include "tablemode/filter/FilterSQL.h"
#include "tablemode/paging/PageOrder.h"
#include "tablemode/paging/PageReach.h"

static QCoro::Task<QueryResult> fetch(TableQuery query, std::shared_ptr<SQLDatabaseEngine> engine,
                                      PaginationState pagination, std::stop_token stop)
{
    const auto execute = [&](const QString &sql) {
        return asTask(engine->work().requestForUser([&] { return engine->executeOwnQuery(sql, stop); }));
    };
    if (const QString reach = pageReachSQL(query, pagination); !reach.isEmpty()) {
        const QueryResult last = co_await execute(reach);
        if (last.rows->count() == 1) {
            const QString sql = withinReach(query, last.value(0, 0)).pageSQL(pagination);
            const QueryResult page = co_await execute(sql);
            if (page.rows->count() == pagination.pageSize) // else others have deleted rows meanwhile
                co_return page;
        }
    }
    const QString sql = query.pageSQL(pagination);
    if (!pageOrder(query).isEmpty())
        co_return co_await execute(sql);
    const auto inStoredOrder = [&] { return engine->executeInStoredOrder(sql, query.table.kind, stop); };
    co_return co_await asTask(engine->work().requestForUser(inStoredOrder));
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
    return "SELECT * " + fromClause() + pageOrder(*this)
        + QString(" LIMIT %1 OFFSET %2").arg(pagination.pageSize).arg(pagination.offset());
}

QCoro::Task<QueryResult> TableQuery::fetchPage(SQLDatabaseEngine &engine, const PaginationState &pagination,
                                               std::stop_token stop) const
{
    return fetch(*this, std::static_pointer_cast<SQLDatabaseEngine>(engine.shared_from_this()), pagination,
                 std::move(stop));
}

QString TableQuery::countSQL() const { return "SELECT COUNT(*) " + fromClause(); }

bool TableQuery::learnFromRefusal(const DatabaseError &error)
{
    // Compressed chunks have none, and who may read the columns alone may not read them.
    constexpr auto invalidColumnReference = "42P10", insufficientPrivilege = "42501";
    const bool isOfAddress = error.sqlState() == invalidColumnReference || error.sqlState() == insufficientPrivilege;
    return isOfAddress && std::exchange(hasRowAddresses, false);
}

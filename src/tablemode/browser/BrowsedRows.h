#pragma once

#include "model/SchemaInfo.h"
#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/DatabaseEngine.h"
#include "model/result/QueryResult.h"

#include <QCoroTask>
#include <map>
#include <set>

/// The first rows of a table, and behind them such as lie further on but are to be seen all the same.
class BrowsedRows {
public:
    BrowsedRows(const TableInfo &table, const QueryResult &page, qsizetype mostFirstRows);

    /// Puts further rows of the same table at the end, but for those that are there already.
    void include(const QueryResult &other);

    QueryResult result() const;
    /// Rows that were shown already come first, as they lay, wherever they would lie now: the user may be about to click on
    /// one.
    static QCoro::Task<QueryResult> inPlacesOf(QueryResult shown, BrowsedRows rows,
                                               std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop);

private:
    void keepOrderOf(const QueryResult &earlier);
    /// Of the rows of an earlier result that are not here. None for a table without a primary key.
    QList<QList<ColumnValue>> keysMissing(const QueryResult &earlier) const;
    /// All values for a table without a primary key.
    QList<ColumnValue> keyOf(const QueryResult &result, qsizetype row) const;
    static std::string bytesOf(const QList<ColumnValue> &key);

    TableInfo m_table;
    QueryResult m_page;
    QStringList m_keyColumns;
    std::set<std::string> m_keys;
    QList<std::pair<QueryResult, qsizetype>> m_rows;
};

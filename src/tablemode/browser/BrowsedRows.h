#pragma once

#include "model/SchemaInfo.h"
#include "model/editing/SQLMutationBuilder.h"
#include "model/result/QueryResult.h"

/// The first rows of a table, and behind them such as lie further on but are to be seen all the same.
class BrowsedRows {
public:
    BrowsedRows(const TableInfo &table, const QueryResult &page, qsizetype mostFirstRows);

    /// Gives the row's place, at the end unless it is there already. `other` holds rows of the same table.
    qsizetype include(const QueryResult &other, qsizetype row);

    const QueryResult &result() const { return m_result; }
    /// The keys of the rows behind the first ones.
    QList<QList<ColumnValue>> keysBeyond() const;

private:
    void append(const ResultRows &rows, qsizetype row);

    QueryResult m_result;
    std::shared_ptr<ResultRows> m_rows;
    qsizetype m_firstRows;
    /// All columns for a table without a primary key.
    QList<int> m_keyColumns;
};

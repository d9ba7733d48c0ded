#pragma once

#include "model/cell/CellValue.h"
#include "model/result/QueryResult.h"

#include <QStringList>

/// The outcome of one run, as a notebook's cell or a message of the chat keeps it. Copies share the rows, also with the
/// QueryResult that they came from, and any thread may read them.
struct CellResult {
    QStringList columns;
    /// A file may hold fewer of them than there are columns.
    QStringList columnTypes;
    /// Never null.
    std::shared_ptr<const ResultRows> rows = ResultRows::create({});
    Timestamp executedAt;
    /// As the engine reported it; `rows->count()` says how many are kept.
    qint64 rowCount = 0;
    std::optional<qint64> changedRowCount;
    std::optional<qint64> warningCount;
    std::optional<QString> firstWarning;
    /// In whole milliseconds.
    qint64 duration = 0;
    std::optional<QString> error;
    /// Where a notebook's cell ran: the connection's name, with the database where that can change. Older files don't say.
    std::optional<QString> connection;

    // Both count as executed now.
    static CellResult from(const QueryResult &result);
    static CellResult failure(const QString &message);

    CellValue value(qsizetype row, int column) const { return CellValue(rows->value(row, column)); }
    RowCounts counts() const;
    QueryResult toQueryResult() const;

    /// Rows are equal when they are the same ones.
    bool operator==(const CellResult &) const = default;
};

#pragma once

#include "model/result/QueryResult.h"

#include <atomic>

/// The cells of a row that must still be as they were shown, in the order in which the query reads them.
struct ShownCells {
    struct Cell {
        DatabaseValue shown;
        /// What the cell is to hold in the end. If others have stored it already, that does no harm.
        DatabaseValue next;

        bool operator==(const Cell &) const = default;
    };

    QString query;
    QList<Cell> cells;

    bool operator==(const ShownCells &) const = default;
};

/// The row as the table holds it after its statement. It is there before the server is asked to commit, so also when the
/// answer to that is lost.
struct StoredRow {
    /// For PostgreSQL the clause that ends the statement, for others a query to run right after it.
    QString query;
    /// Null while it is not known. Without a row if a trigger has kept that out of the table.
    std::atomic<std::shared_ptr<const QueryResult>> answer {};
    /// Where that does not tell: a condition for what this transaction or a later one has written. Empty where nobody knows.
    QString isNew {};
};

/// One change of a transaction. All that is to be checked is known beforehand, so that nothing has to wait for the answer
/// to an earlier statement.
struct TransactionStatement {
    QString sql;
    /// When the statement changes any other number of rows, the whole transaction is rolled back.
    std::optional<qint64> expectedRowCount;
    /// If another client has changed one of these, nothing of the transaction is saved.
    std::optional<ShownCells> shownCells {};
    /// What a failure calls the row that the statement is for, such as "Row id = 7". Empty where there is no such row.
    QString rowName {};
    /// Null for a row that is to go.
    std::shared_ptr<StoredRow> storedRow {};
    /// When the user made the change. If the statements fail in the order given, they are run in this one.
    int turn = 0;
};

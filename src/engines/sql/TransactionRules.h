#pragma once

// What is refused about transactions, in the same words on every engine.

#include "model/engine/DatabaseEngine.h"

#include <QRegularExpression>
#include <chrono>
#include <functional>

/// The engine's own transaction would commit or roll back the user's.
inline DatabaseError transactionIsOpen()
{
    return DatabaseError::queryFailed("A transaction is open on this connection. Commit it or roll it back first.");
}

/// For what is read beside the session in which a transaction is open.
inline void noteMissingChanges(QueryResult &result)
{
    result.warnings.add("Read without the changes of the open transaction");
}

/// The user must not wait behind an agent that waits for the user.
constexpr std::chrono::seconds agentsLockWait(2);

/// The state that PostgreSQL gives. MySQL names none of its own.
inline constexpr auto lockNotAvailable = "55P03";

inline DatabaseError lockIsHeld(const DatabaseError &error)
{
    return DatabaseError::queryFailed(
               QString("The user or another program holds a lock on what this needs, and agents wait no longer than %1 "
                       "seconds for one. Try again later.")
                   .arg(agentsLockWait.count()),
               error.sqlState())
        .after(error.carriedOut());
}

/// An agent reads what `run` has waited for.
template <typename Run> auto namingLocks(Run run)
{
    try {
        return run();
    } catch (const DatabaseError &error) {
        if (error.sqlState() != lockNotAvailable)
            throw;
        throw lockIsHeld(error);
    }
}

/// Does a part of the statement's work. Of many rows, the user has to know which one was refused.
inline void runForRow(const TransactionStatement &statement, const std::function<void()> &work)
{
    try {
        work();
    } catch (const DatabaseError &error) {
        if (statement.rowName.isEmpty() || error.kind() != DatabaseError::Kind::queryFailed)
            throw;
        // MySQL's count within the statement, which has but one row.
        static const QRegularExpression rowOfStatement(" at row 1$", QRegularExpression::MultilineOption);
        throw DatabaseError::queryFailed(statement.rowName + ": " + QString(error.detail()).remove(rowOfStatement),
                                         error.sqlState());
    }
}

/// After it has been rolled back.
inline DatabaseError transactionWasLeftOpen(const QString &rest = {})
{
    return DatabaseError::queryFailed(
        "The transaction was left open and has been rolled back. Run BEGIN, the statements and COMMIT together."
        + rest);
}

/// What `executeWhole` does around `run`. `isOpen` tells whether the session is in a transaction, and `rollBack` whether
/// that took back everything.
inline QueryResult runWhole(const std::function<bool()> &isOpen, const std::function<bool()> &rollBack,
                            const std::function<QueryResult()> &run)
{
    if (isOpen())
        throw transactionIsOpen();
    const auto rest
        = [](bool isUndone) { return isUndone ? "" : "\nHowever, a table without transactions has kept its changes."; };
    try {
        const QueryResult result = run();
        if (!isOpen())
            return result;
    } catch (const std::exception &error) {
        if (!isOpen())
            throw;
        const bool isUndone = rollBack();
        const auto *failure = dynamic_cast<const DatabaseError *>(&error);
        if (!failure || failure->kind() != DatabaseError::Kind::queryFailed)
            throw;
        throw DatabaseError::queryFailed(failure->detail() + "\nThe transaction has been rolled back." + rest(isUndone),
                                         failure->sqlState())
            .after(failure->carriedOut());
    }
    throw transactionWasLeftOpen(rest(rollBack()));
}

/// The SQL standard's state for a key or another constraint; servers tell these apart by its last digits, if at all. Also
/// for a row that a foreign key has deleted beside another one.
inline constexpr auto constraintRefusal = "23000";

/// `run` is a whole transaction. A key may allow the changes only in the order in which the user made them.
inline void runInEitherOrder(QList<TransactionStatement> statements,
                             const std::function<void(const QList<TransactionStatement> &)> &run)
{
    try {
        return run(statements);
    } catch (const DatabaseError &error) {
        if (!error.sqlState().startsWith("23") || std::ranges::is_sorted(statements, {}, &TransactionStatement::turn))
            throw;
    }
    std::ranges::stable_sort(statements, {}, &TransactionStatement::turn);
    run(statements);
}

inline DatabaseError rowHasChanged()
{
    return DatabaseError::queryFailed("The row was changed or deleted meanwhile. Nothing was saved.");
}

/// Throws unless `current`, the answer to the query of `shownCells`, shows what the user saw.
inline void requireShownCells(const TransactionStatement &statement, const QueryResult &current)
{
    if (current.rowCount == 0)
        throw rowHasChanged();
    const QList<ShownCells::Cell> &cells = statement.shownCells->cells;
    for (int column = 0; column < cells.size(); ++column) {
        const DatabaseValue value = current.value(0, column);
        if (value != cells[column].shown && value != cells[column].next) {
            throw DatabaseError::queryFailed("The value in \"" + current.columns.value(column).name
                                             + "\" was changed meanwhile. Nothing was saved. Try again if your "
                                               "change still holds.");
        }
    }
}

using RunQuery = std::function<QueryResult(const QString &sql)>;

/// Comes before the first statement, because that may change other cells through a trigger.
inline void checkShownCells(const QList<TransactionStatement> &statements, const RunQuery &run)
{
    for (const TransactionStatement &statement : statements) {
        if (statement.shownCells)
            runForRow(statement, [&] { requireShownCells(statement, run(statement.shownCells->query)); });
    }
}

/// Whether the statement found nothing to change in a row that was there. Why can only be asked before the next one runs.
inline bool hasMissedItsRow(const TransactionStatement &statement, qint64 changedRows)
{
    return statement.expectedRowCount.value_or(0) > 0 && changedRows == 0 && statement.shownCells;
}

/// Throws when the statement changed another number of rows than it had to. `run` is asked right after that statement.
inline void checkRowCount(const TransactionStatement &statement, qint64 changedRows, const RunQuery &run)
{
    if (!statement.expectedRowCount || statement.expectedRowCount == changedRows)
        return;
    if (!hasMissedItsRow(statement, changedRows))
        throw rowHasChanged();
    // The row was there when the transaction began.
    const bool isGone = run(statement.shownCells->query).rowCount == 0;
    const bool isToGo = !statement.storedRow;
    if (!isGone)
        throw DatabaseError::queryFailed(
            "The database has left this row as it was, as a trigger or missing rights can make "
            "it do. Nothing was saved.");
    if (!isToGo)
        throw DatabaseError::queryFailed(
            "Another change of this commit deletes this row too, through a foreign key or a "
            "trigger. Nothing was saved.",
            constraintRefusal);
}

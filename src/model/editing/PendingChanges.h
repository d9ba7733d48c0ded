#pragma once

#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/DatabaseEngine.h"

#include <map>
#include <set>

/// The edits to one table's loaded rows that are not committed yet. Rows count as in the grid: the loaded ones, which
/// keep their place when they are marked for deletion, then the added ones.
///
/// While a commit is under way they stay, and further ones can be made. `noteSaved` or `noteRefused` ends that.
class PendingChanges {
public:
    PendingChanges(TableInfo tableInfo, QueryResult loaded, DatabaseType databaseType, bool allowsWrites);

    const TableInfo &tableInfo() const { return m_tableInfo; }
    const QList<ColumnInfo> &columns() const { return m_loaded.columns; }
    /// Ascending indexes into `columns`; empty unless the table has a primary key and all of it is loaded.
    const QList<int> &primaryKeyColumns() const { return m_primaryKeyColumns; }
    const QueryResult &loaded() const { return m_loaded; }
    qsizetype loadedRowCount() const { return m_loaded.rows->count(); }
    /// Loaded and added ones.
    qsizetype rowCount() const { return loadedRowCount() + m_insertedRows.size(); }

    /// The edits made so far stay.
    void setAllowsWrites(bool allowsWrites) { m_allowsWrites = allowsWrites; }
    bool canAddRows() const { return m_allowsWrites && !m_tableInfo.isView(); }
    bool canEditRow(qsizetype row) const { return !whyNotEditable(row); }
    /// The sentence for the user; nothing for a row that can be edited and deleted.
    std::optional<QString> whyNotEditable(qsizetype row) const;

    /// "hall = 1, seat = 2", by the loaded key, or by that of an added row as far as it is typed. Empty without one.
    QString rowName(qsizetype row) const;
    /// The edited value, else the loaded one; nothing outside the grid.
    std::optional<DatabaseValue> value(qsizetype row, int column) const;
    bool isCellModified(qsizetype row, int column) const;
    /// Of an added row, whose values the database sets where nothing was entered.
    bool isLeftAlone(qsizetype row, int column) const { return isRowInserted(row) && !edit(row, column); }
    /// Such a cell whose column gives it a value.
    bool takesDefault(qsizetype row, int column) const;
    bool isRowInserted(qsizetype row) const { return row >= loadedRowCount() && row < rowCount(); }
    bool isRowDeleted(qsizetype row) const { return m_deletedRows.contains(row); }
    /// Edited cells of loaded rows, added rows and rows marked for deletion.
    qsizetype changeCount() const;
    /// Values that were typed or chosen, also in added rows.
    qsizetype valueCount() const;

    /// False when the cell cannot be edited. Setting the loaded value takes the edit back. In an added row NULL means
    /// NULL, and a cell that is left alone the column's default.
    bool setValue(qsizetype row, int column, DatabaseValue value);
    /// The new row, all left alone; nothing when rows cannot be added.
    std::optional<qsizetype> addRow();
    /// Marks loaded rows, whose edits are dropped, and added ones, which keep theirs; those without any go at once. Rows
    /// that cannot be edited stay.
    void deleteRows(const QList<qsizetype> &rows);
    void undeleteRow(qsizetype row);
    void clear();

    /// Deletions, updates, then insertions, for `executeTransaction`. Throws MutationError when any change cannot be
    /// written: none is ever left out.
    QList<TransactionStatement> buildStatements() const;

    /// The same, and a commit is under way.
    QList<TransactionStatement> send();
    struct SentRow {
        qsizetype row;
        /// As a failure calls it.
        QString name;
        /// Under which the table holds it once it is saved. Empty while that is not known: the server gives some keys, and
        /// its answer may be lost.
        QList<ColumnValue> key {};
        /// What was typed into it, for an added one.
        QList<ColumnValue> values {};
        /// See `StoredRow`.
        QString isNew {};
    };
    QList<SentRow> sentRows() const;
    struct Outcome {
        QList<SentRow> saved, unsaved;
        /// Without a key no row of the table tells.
        QList<SentRow> unknown;
    };
    /// Of a commit of which nobody knows what was saved, going by the rows that the table holds now: all that have one of
    /// those keys.
    Outcome outcome(const QueryResult &found) const;
    /// Added rows that were saved, but of which the server has not told where they are. They are found by their values, if
    /// two at most have those, or nothing if that could not be asked.
    QList<SentRow> lostRows() const;
    void noteFound(const SentRow &lost, const std::optional<QueryResult> &alike);
    /// `noteSaved` leaves these pending.
    void noteUnsaved(const QList<SentRow> &rows);
    /// For the user: the cells in which the table holds another value than was typed, and the rows that it has not taken.
    QStringList storedOtherwise() const;
    /// Where the row will stand after `noteSaved`.
    qsizetype placeOnceSaved(qsizetype row) const;
    /// The rows are now as the table holds them, and what was changed since they were sent is still pending.
    void noteSaved();
    /// Reads the rows anew of which a commit was refused. Empty if it had only new ones.
    QString refusedRowsQuery() const;
    /// Loaded rows show what that has found, beside what was typed. What others have changed refuses no further commit, but
    /// such a row is no longer marked for deletion. For the user it gives the new values of the cells that count.
    QStringList noteRefused(const std::optional<QueryResult> &found = {});

private:
    struct RowEdits {
        /// By column.
        std::map<int, DatabaseValue> values;
        int turn = 0;
    };
    struct Sent;

    const DatabaseValue *edit(qsizetype row, int column) const;
    /// In the order in which they are committed.
    QList<qsizetype> changedRows() const;
    TransactionStatement statementFor(qsizetype row) const;
    ShownCells shownCells(qsizetype row) const;
    /// Before the row is changed, with what it was shown to hold there.
    bool isCompared(qsizetype row, int column) const;
    QList<ColumnValue> named(const RowEdits &edits) const;
    /// As loaded, so that a row whose key was edited is still found.
    QList<ColumnValue> keyValues(qsizetype row) const;
    QList<ColumnValue> editedKeyValues(qsizetype row) const;
    std::optional<bool> isSaved(const SentRow &sent, const QueryResult &current) const;

    TableInfo m_tableInfo;
    QueryResult m_loaded;
    SQLMutationBuilder m_sqlBuilder;
    bool m_allowsWrites;
    QList<int> m_primaryKeyColumns;

    std::map<qsizetype, RowEdits> m_editedRows;
    QList<RowEdits> m_insertedRows;
    /// With the turns in which they were marked. Added rows among them are not sent.
    std::map<qsizetype, int, std::greater<>> m_deletedRows;
    int m_latestTurn = 0;
    std::shared_ptr<const Sent> m_sent;

    /// By row and column: what a refusal has told that others change, and is not compared again. A row that is gone has lost
    /// its key.
    std::set<std::pair<qsizetype, int>> m_overtakenCells;
};

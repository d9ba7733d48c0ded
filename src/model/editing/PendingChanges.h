#pragma once

#include "model/editing/SQLMutationBuilder.h"
#include "model/engine/DatabaseEngine.h"

#include <map>
#include <set>

/// The edits to one table's loaded rows that are not committed yet. Rows count as in the grid: the loaded ones, which
/// keep their place when they are marked for deletion, then the added ones.
class PendingChanges {
public:
    PendingChanges(TableInfo tableInfo, QueryResult loaded, DatabaseType databaseType, bool allowsWrites);

    const TableInfo &tableInfo() const { return m_tableInfo; }
    const QList<ColumnInfo> &columns() const { return m_loaded.columns; }
    /// Ascending indexes into `columns`; empty unless the table has a primary key and all of it is loaded.
    const QList<int> &primaryKeyColumns() const { return m_primaryKeyColumns; }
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
    bool isRowInserted(qsizetype row) const { return row >= loadedRowCount() && row < rowCount(); }
    bool isRowDeleted(qsizetype row) const { return m_deletedRows.contains(row); }
    /// Edited cells of loaded rows, added rows and rows marked for deletion.
    qsizetype changeCount() const;

    /// For each added row what was entered.
    QList<QList<ColumnValue>> addedValues() const;

    /// False when the cell cannot be edited. Setting the loaded value takes the edit back.
    bool setValue(qsizetype row, int column, DatabaseValue value);
    /// The new row, all NULL; nothing when rows cannot be added.
    std::optional<qsizetype> addRow();
    /// Marks loaded rows, whose edits are dropped, and removes added ones. Rows that cannot be edited stay.
    void deleteRows(const QList<qsizetype> &rows);
    void undeleteRow(qsizetype row) { m_deletedRows.erase(row); }
    void clear();

    /// How each changed row is found again: by its loaded key, and an added one by what was typed into it.
    QList<QList<ColumnValue>> valuesOfChangedRows() const;

    /// Deletions, updates, then insertions, for `executeTransaction`. A NULL in an added row takes the column's
    /// default. Throws MutationError when any change cannot be written: none is ever left out.
    QList<TransactionStatement> buildStatements() const;

private:
    /// Values by column.
    using RowEdits = std::map<int, DatabaseValue>;

    const DatabaseValue *edit(qsizetype row, int column) const;
    QList<ColumnValue> named(const RowEdits &edits) const;
    /// As loaded, so that a row whose key was edited is still found.
    QList<ColumnValue> keyValues(qsizetype row) const;

    TableInfo m_tableInfo;
    QueryResult m_loaded;
    SQLMutationBuilder m_sqlBuilder;
    bool m_allowsWrites;
    QList<int> m_primaryKeyColumns;

    std::map<qsizetype, RowEdits> m_editedRows;
    QList<RowEdits> m_insertedRows;
    std::set<qsizetype, std::greater<>> m_deletedRows;
};

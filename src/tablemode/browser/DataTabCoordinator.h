#pragma once

#include "grid/DataGridEditingDelegate.h"
#include "inspectors/CellInspector.h"

#include <QPointer>

class CellEditorSheet;
class DataGridViewController;

/// Makes a grid editable: holds the pending changes of its rows, and opens a cell's inspector or editor.
class DataTabCoordinator final : public DataGridEditingDelegate {
    Q_OBJECT
public:
    explicit DataTabCoordinator(DataGridViewController &grid);

    /// Shows newer rows in the place of the earlier ones, whose edits it drops. Must come before every call that changes
    /// something.
    void loadResult(const QueryResult &result, const TableInfo &table, DatabaseType databaseType, bool allowsWrites);
    void setAllowsWrites(bool allowsWrites);

    /// Whether other rows would now disturb the user.
    bool isBeingEdited() const;

    // As in PendingChanges. The grid follows.
    QList<TransactionStatement> send();
    /// Gives what was stored otherwise.
    QStringList noteSaved();
    void noteFound(const PendingChanges::SentRow &lost, const std::optional<QueryResult> &alike)
    {
        m_changes->noteFound(lost, alike);
    }
    void noteUnsaved(const QList<PendingChanges::SentRow> &rows) { m_changes->noteUnsaved(rows); }
    QStringList noteRefused(const std::optional<QueryResult> &found);

    const PendingChanges *pendingChanges() const override { return m_changes ? &*m_changes : nullptr; }
    void setCellValue(qsizetype row, int column, const DatabaseValue &value) override;
    void deleteRows(const QList<qsizetype> &rows) override;
    void undeleteRow(qsizetype row) override;

    void insertRow();
    void deleteSelectedRows();
    void discardChanges();

signals:
    void changesUpdated();

private:
    void showChanges();
    void showRows();
    bool inspectCell(qsizetype row, int column);
    void openCellEditor(qsizetype row, int column);

    DataGridViewController &m_grid;
    CellInspector m_inspector { JSONInspectorSurface::tableBrowser };
    std::optional<PendingChanges> m_changes;
    DatabaseType m_databaseType = DatabaseType::postgresql;
    QPointer<CellEditorSheet> m_cellEditor;
    /// It may move while its editor is open.
    qsizetype m_editedRow = -1;
};

/// "SELECT * FROM" the table, as this kind of server wants it named.
QString selectAllStatement(const TableInfo &table, DatabaseType databaseType);

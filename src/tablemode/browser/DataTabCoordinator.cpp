#include "tablemode/browser/DataTabCoordinator.h"

#include "grid/DataGridViewController.h"
#include "tablemode/browser/CellEditorSheet.h"

#include <QApplication>

QString selectAllStatement(const TableInfo &table, DatabaseType databaseType)
{
    return "SELECT * FROM " + SQLMutationBuilder(databaseType).qualifiedTableName(table.schema, table.name);
}

DataTabCoordinator::DataTabCoordinator(DataGridViewController &grid) : m_grid(grid)
{
    m_grid.onCellInspect = [this](qsizetype row, int column) { return inspectCell(row, column); };
    m_grid.onCellDoubleClick = [this](qsizetype row, int column) { openCellEditor(row, column); };
    m_grid.setEditingDelegate(this);
}

void DataTabCoordinator::loadResult(const QueryResult &result, const TableInfo &table, DatabaseType databaseType,
                                    bool allowsWrites)
{
    m_databaseType = databaseType;
    m_changes.emplace(table, result, databaseType, allowsWrites);
    showRows();
}

void DataTabCoordinator::showRows()
{
    const TableInfo &table = m_changes->tableInfo();
    m_grid.setColumnDefinitions(table.columns);
    m_grid.refreshResult(m_changes->loaded(), selectAllStatement(table, m_databaseType));
    emit changesUpdated();
}

bool DataTabCoordinator::isBeingEdited() const
{
    const bool isMenuOpen = QApplication::activePopupWidget();
    return m_cellEditor || isMenuOpen || m_changes->changeCount() > 0;
}

QList<TransactionStatement> DataTabCoordinator::send()
{
    const QList<TransactionStatement> statements = m_changes->send();
    m_grid.reloadRows();
    return statements;
}

QStringList DataTabCoordinator::noteSaved()
{
    const QStringList differences = m_changes->storedOtherwise();
    const qsizetype selected = m_grid.selectedRows().value(0, -1);
    const bool wasAdded = m_changes->isRowInserted(selected);
    const qsizetype place = m_changes->placeOnceSaved(selected);
    m_editedRow = m_changes->placeOnceSaved(m_editedRow);
    m_changes->noteSaved();
    showRows();
    if (wasAdded && place < m_changes->rowCount())
        m_grid.selectRow(place);
    return differences;
}

QStringList DataTabCoordinator::noteRefused(const std::optional<QueryResult> &found)
{
    const QStringList news = m_changes->noteRefused(found);
    showRows();
    return news;
}

void DataTabCoordinator::setAllowsWrites(bool allowsWrites)
{
    const bool couldAddRows = m_changes->canAddRows();
    m_changes->setAllowsWrites(allowsWrites);
    if (m_changes->canAddRows() != couldAddRows) // else what is said of the last commit stays
        showChanges();
}

void DataTabCoordinator::setCellValue(qsizetype row, int column, const DatabaseValue &value)
{
    m_changes->setValue(row, column, value);
    showChanges();
}

void DataTabCoordinator::deleteRows(const QList<qsizetype> &rows)
{
    m_changes->deleteRows(rows);
    showChanges();
}

void DataTabCoordinator::undeleteRow(qsizetype row)
{
    m_changes->undeleteRow(row);
    showChanges();
}

void DataTabCoordinator::insertRow()
{
    if (const auto row = m_changes->addRow()) {
        showChanges();
        m_grid.selectRow(*row);
        m_grid.setFocus();
    }
}

void DataTabCoordinator::deleteSelectedRows()
{
    const QList<qsizetype> rows = m_grid.selectedRows();
    // An added row gives its place to the next one, which a second click must not hit.
    m_grid.clearSelection();
    deleteRows(rows);
}

void DataTabCoordinator::discardChanges()
{
    m_changes->clear();
    showChanges();
}

void DataTabCoordinator::showChanges()
{
    m_grid.reloadRows();
    emit changesUpdated();
}

bool DataTabCoordinator::inspectCell(qsizetype row, int column)
{
    const QRect place = m_grid.cellRect(row, column);
    const bool isEditable = m_changes->canEditRow(row);
    if (!m_changes->isCellModified(row, column))
        return m_inspector.inspect(*m_grid.queryResult(), { row, column }, &m_grid, place, isEditable);
    const auto edited
        = QueryResult::fromValues({ m_changes->columns()[column] }, { { m_grid.cellValue(row, column) } });
    return m_inspector.inspect(edited, {}, &m_grid, place, isEditable);
}

void DataTabCoordinator::openCellEditor(qsizetype row, int column)
{
    m_editedRow = row;
    m_cellEditor = new CellEditorSheet(CellEditInfo::of(*m_changes, row, column, m_databaseType), &m_grid);
    connect(m_cellEditor, &CellEditorSheet::saved, this,
            [this, column](const DatabaseValue &value) { setCellValue(m_editedRow, column, value); });
    m_cellEditor->open();
}

#include "tablemode/browser/DataTabCoordinator.h"

#include "grid/DataGridViewController.h"
#include "tablemode/browser/CellEditorSheet.h"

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
    m_grid.setColumnDefinitions(table.columns);
    m_grid.refreshResult(result, selectAllStatement(table, databaseType));
    emit changesUpdated();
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
    if (!m_changes->isCellModified(row, column))
        return m_inspector.inspect(*m_grid.queryResult(), { row, column }, &m_grid, place);
    const auto edited
        = QueryResult::fromValues({ m_changes->columns()[column] }, { { m_grid.cellValue(row, column) } });
    return m_inspector.inspect(edited, {}, &m_grid, place);
}

void DataTabCoordinator::openCellEditor(qsizetype row, int column)
{
    auto *sheet = new CellEditorSheet(CellEditInfo::of(*m_changes, row, column, m_databaseType), &m_grid);
    connect(sheet, &CellEditorSheet::saved, this,
            [this, row, column](const DatabaseValue &value) { setCellValue(row, column, value); });
    sheet->open();
}

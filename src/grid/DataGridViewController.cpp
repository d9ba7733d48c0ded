#include "grid/DataGridViewController.h"

#include "grid/DataGridModel.h"
#include "grid/GridContextMenu.h"
#include "grid/GridStrip.h"
#include "grid/export/ResultExporter.h"
#include "grid/search/GridSearch.h"
#include "grid/sorting/GridSorting.h"
#include "grid/table/DataGridTableView.h"
#include "grid/table/TypedHeaderView.h"
#include "platform/text/CountText.h"
#include "ui/Commands.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"

#include <QCoreApplication>
#include <QScrollBar>
#include <QToolButton>
#include <QVBoxLayout>

using namespace DesignTokens;

/// Later, because a grid is also hidden by a window that is half destroyed.
static void announceResultCommands()
{
    QMetaObject::invokeMethod(
        qApp, [] { notifications().post(brindleAvailableCommandsChanged); }, Qt::QueuedConnection);
}

DataGridViewController::DataGridViewController(QWidget *parent) : QWidget(parent), m_model(new DataGridModel(this))
{
    auto *layout = flushColumn(this);

    buildStickyHeader();
    m_rowLimitNote = new GridStrip(Qt::TopEdge, Font::caption(), this);
    m_search = new GridSearch(m_model, this);
    m_sorting = new GridSorting(m_model, this);
    m_exporter = new ResultExporter(m_model, this);
    m_table = new DataGridTableView(m_model, m_search, this);
    layout->insertWidget(layout->indexOf(m_rowLimitNote), m_table, 1);
    setFocusProxy(m_table);

    connectTable();
    connect(m_search, &GridSearch::changed, this, &DataGridViewController::searchChanged);
    connect(m_sorting, &GridSorting::keysChanged, this, [this] { m_table->header()->setSortKeys(m_sorting->keys()); });
    connect(m_sorting, &GridSorting::rowsSorted, this, [this] {
        if (m_place)
            return restorePlace();
        // The selected positions hold other rows now.
        m_table->selectionModel()->clear();
        m_table->scrollToTop();
    });
}

DataGridViewController::~DataGridViewController() { announceResultCommands(); }
void DataGridViewController::showEvent(QShowEvent *) { announceResultCommands(); }
void DataGridViewController::hideEvent(QHideEvent *) { announceResultCommands(); }

void DataGridViewController::buildStickyHeader()
{
    m_exportButton
        = makeSymbolButton("square.and.arrow.up", withShortcut("Export results", Command::exportResults), 20);
    m_exportButton->setAccessibleName("Export query results");
    m_exportButton->setFocusPolicy(Qt::NoFocus); // it has a key, and Ctrl+Tab leads from the editor to the rows
    connect(m_exportButton, &QToolButton::clicked, this, &DataGridViewController::showExportPanel);

    m_stickyHeader = new GridStrip(Qt::BottomEdge, Font::monoCaption(), this);
    m_stickyHeader->setObjectName("StickyHeader");
    m_stickyHeader->layout()->addWidget(m_exportButton);
}

void DataGridViewController::connectTable()
{
    m_table->takesCommandClick = [this](const QModelIndex &index) {
        if (!onCellCommandClick)
            return false;
        onCellCommandClick(rowOf(index), index.column());
        return true;
    };
    connect(m_table, &DataGridTableView::rowSelected, this, [this](int position) {
        if (onRowSelected)
            onRowSelected(m_model->order().rowAt(position));
    });
    connect(m_table, &DataGridTableView::cellOpened, this, &DataGridViewController::openCell);
    connect(m_table, &DataGridTableView::copyRequested, this,
            [this](const QModelIndex &index) { m_exporter->copyValue(rowOf(index), index.column()); });
    connect(m_table, &DataGridTableView::menuRequested, this, &DataGridViewController::showMenu);
    connect(m_table->header(), &QHeaderView::sectionClicked, this, &DataGridViewController::sortByColumn);
}

void DataGridViewController::showResult(const QueryResult &result, const QString &sql)
{
    const bool hasSameColumns = queryResult() && queryResult()->columns == result.columns;
    if (!onSortChanged && !(hasSameColumns && sql == m_sql))
        m_sorting->forgetKeys();
    setResult(result, sql);
    m_table->header()->restoreOrder();
    m_table->fitColumns();
    if (!hasSameColumns)
        m_table->horizontalScrollBar()->setValue(0);
}

void DataGridViewController::refreshResult(const QueryResult &result, const QString &sql)
{
    const std::optional<QueryResult> former = queryResult();
    const bool isSameQuery = former && sql == m_sql;
    const QModelIndex cell = m_table->currentIndex();
    const QPoint corner(m_table->horizontalScrollBar()->value(), m_table->verticalScrollBar()->value());
    // While the former rows are still being sorted, their place has yet to be restored.
    const Place place = m_place.value_or(
        Place { cell.isValid() ? rowOf(cell) : -1, cell.column(), m_table->selectionModel()->hasSelection(), corner });
    if (former && former->columns == result.columns)
        setResult(result, sql);
    else
        showResult(result, sql);
    if (!isSameQuery)
        return;
    m_place = { -1, 0, place.isSelected, place.corner };
    if (place.row >= 0 && place.row < former->rows->count()) {
        m_place->row = findAgain(*former, place.row);
        m_place->column = queryResult()->columnIndex(former->columns[place.column].name).value_or(0);
    }
    const bool isBeingSorted = !onSortChanged && !m_sorting->keys().isEmpty();
    if (!isBeingSorted)
        restorePlace();
}

void DataGridViewController::restorePlace()
{
    const auto [row, column, isSelected, corner] = *std::exchange(m_place, std::nullopt);
    if (row >= 0) {
        const auto selecting = isSelected ? QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows
                                          : QItemSelectionModel::SelectionFlags(QItemSelectionModel::NoUpdate);
        m_table->selectionModel()->setCurrentIndex(indexOf(row, column), selecting);
    }
    // Choosing the cell may have scrolled to it, away from where the user is about to click.
    if (corner) {
        m_table->horizontalScrollBar()->setValue(corner->x());
        m_table->verticalScrollBar()->setValue(corner->y());
    }
}

qsizetype DataGridViewController::findAgain(const QueryResult &former, qsizetype row) const
{
    if (!queryResult())
        return -1;
    QStringList names;
    for (const ColumnDefinition &definition : m_columnDefinitions.value_or(QList<ColumnDefinition>())) {
        if (definition.isPrimaryKey)
            names.append(definition.name);
    }
    if (names.isEmpty()) {
        for (const ColumnInfo &each : former.columns)
            names.append(each.name);
    }
    QList<std::pair<int, DatabaseValue>> wanted;
    for (const QString &name : std::as_const(names)) {
        const auto before = former.columnIndex(name), now = queryResult()->columnIndex(name);
        if (!before || !now)
            return -1;
        wanted.append({ *now, former.value(row, *before) });
    }
    for (qsizetype candidate = 0; candidate < queryResult()->rows->count(); ++candidate) {
        const auto isThere
            = [&](const auto &cell) { return cell.second == queryResult()->value(candidate, cell.first); };
        if (std::ranges::all_of(wanted, isThere))
            return candidate;
    }
    return -1;
}

void DataGridViewController::clear()
{
    m_columnDefinitions.reset();
    setResult(std::nullopt, {});
}

void DataGridViewController::setResult(const std::optional<QueryResult> &result, const QString &sql)
{
    m_sql = sql;
    m_place.reset();
    m_model->setResult(result);
    m_table->scrollToTop();
    updateHeaderTypes();
    updateStrips();
    announceResultCommands();
    if (result && !onSortChanged)
        m_sorting->sortRows();
}

const std::optional<QueryResult> &DataGridViewController::queryResult() const { return m_model->result(); }

void DataGridViewController::resetSorts() { m_sorting->forgetKeys(); }

void DataGridViewController::setShowsStickyHeader(bool shows)
{
    m_showsStickyHeader = shows;
    updateStrips();
}

void DataGridViewController::updateStrips()
{
    const qsizetype loadedRows = queryResult() ? queryResult()->rows->count() : 0;
    m_stickyHeader->setText(m_sql.trimmed());
    m_stickyHeader->setVisible(m_showsStickyHeader && queryResult());
    m_exportButton->setVisible(loadedRows > 0);

    m_rowLimitNote->setText(
        QString("Only the first %1 rows are shown. An export holds all.").arg(groupedDigits(m_model->rowCount())));
    m_rowLimitNote->setVisible(m_model->rowCount() < loadedRows);
}

void DataGridViewController::setColumnDefinitions(const std::optional<QList<ColumnDefinition>> &definitions)
{
    m_columnDefinitions = definitions;
    updateHeaderTypes();
}

void DataGridViewController::updateHeaderTypes()
{
    QStringList types;
    for (int column = 0; column < m_model->columnCount(); ++column) {
        const auto definition = definitionOf(column);
        types.append(definition ? definition->dataType : queryResult()->columns[column].dataType);
    }
    m_table->header()->setTypes(m_columnDefinitions ? std::optional(types) : std::nullopt);
}

std::optional<ColumnDefinition> DataGridViewController::definitionOf(int column) const
{
    if (!m_columnDefinitions)
        return std::nullopt;
    const auto found
        = std::ranges::find(*m_columnDefinitions, queryResult()->columns[column].name, &ColumnDefinition::name);
    return found == m_columnDefinitions->end() ? std::nullopt : std::optional(*found);
}

void DataGridViewController::setEditingDelegate(DataGridEditingDelegate *delegate)
{
    m_model->setEditingDelegate(delegate);
}

void DataGridViewController::reloadRows() { m_model->reloadRows(); }

DatabaseValue DataGridViewController::cellValue(qsizetype row, int column) const { return m_model->value(row, column); }

QRect DataGridViewController::cellRect(qsizetype row, int column) const
{
    const QModelIndex index = indexOf(row, column);
    return index.isValid() ? m_table->visualRect(index).translated(m_table->viewport()->mapTo(this, QPoint()))
                           : QRect();
}

QRect DataGridViewController::currentCellRect() const
{
    const QModelIndex index = m_table->currentIndex();
    return index.isValid() ? cellRect(rowOf(index), index.column()) : QRect();
}

QList<qsizetype> DataGridViewController::selectedRows() const
{
    QList<qsizetype> rows;
    for (const QItemSelectionRange &range : m_table->selectionModel()->selection()) {
        for (int position = range.top(); position <= range.bottom(); ++position)
            rows.append(m_model->order().rowAt(position));
    }
    std::ranges::sort(rows);
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    return rows;
}

void DataGridViewController::selectRow(qsizetype row)
{
    const int column = m_table->header()->logicalIndex(0);
    if (m_place)
        m_place = { row, column, true, std::nullopt };
    m_table->showCell(indexOf(row, column));
}

void DataGridViewController::markRow(qsizetype row)
{
    m_table->setAutoScroll(false);
    m_table->selectionModel()->setCurrentIndex(indexOf(row, std::max(m_table->currentIndex().column(), 0)),
                                               QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    m_table->setAutoScroll(true);
}

void DataGridViewController::clearSelection() { m_table->clearSelection(); }

void DataGridViewController::setUnsavedRows(const QList<qsizetype> &rows) { m_table->setUnsavedRows(rows); }

void DataGridViewController::search(const QString &query) { m_search->search(query); }

qsizetype DataGridViewController::nextSearchMatch() { return m_search->step(true); }

qsizetype DataGridViewController::previousSearchMatch() { return m_search->step(false); }

void DataGridViewController::setFoundRows(const QueryResult &rows) { m_exporter->setFoundRows(rows); }

void DataGridViewController::setTotalRows(std::optional<qint64> total) { m_exporter->setTotalRows(total); }

void DataGridViewController::showExportPanel() { m_exporter->showPanel(bool(onSortChanged)); }

void DataGridViewController::copyResults(ExportFormat format) { m_exporter->copy(format); }

bool DataGridViewController::isExporting() const { return m_exporter->isWritingFile(); }

qsizetype DataGridViewController::rowOf(const QModelIndex &index) const { return m_model->order().rowAt(index.row()); }

QModelIndex DataGridViewController::indexOf(qsizetype row, int column) const
{
    const qsizetype position = row < 0 ? -1 : m_model->order().positionOf(row);
    return position < m_model->rowCount() ? m_model->index(int(position), column) : QModelIndex();
}

void DataGridViewController::openCell(const QModelIndex &index)
{
    const qsizetype row = rowOf(index);
    if (onCellInspect && onCellInspect(row, index.column()))
        return;
    if (onCellDoubleClick && m_model->canEdit(row))
        onCellDoubleClick(row, index.column());
}

void DataGridViewController::sortByColumn(int column)
{
    m_sorting->pick(queryResult()->columns[column]);
    if (onSortChanged)
        onSortChanged(m_sorting->columnSorts());
    else
        m_sorting->sortRows();
}

void DataGridViewController::showMenu(const QModelIndex &index, const QPoint &globalPosition)
{
    if (!queryResult())
        return;
    const qsizetype row = index.isValid() ? rowOf(index) : -1;
    const int column = index.column();
    std::optional<GridContextMenu::Cell> cell;
    if (index.isValid()) {
        const bool isLoaded = row < queryResult()->rows->count();
        cell = { .columnName = queryResult()->columns[column].name,
                 .isEditable = m_model->canEdit(row),
                 .isEdited = isLoaded && m_model->isModified(row, column),
                 .isDeleted = m_model->isDeleted(row),
                 .canBringToLocal = bool(onBringRowToLocal),
                 .definition = m_model->editingDelegate() ? definitionOf(column) : std::nullopt };
    }

    auto *menu = new GridContextMenu(cell, this);
    const auto editBy = [this](auto change) {
        return [this, change] {
            if (DataGridEditingDelegate *delegate = m_model->editingDelegate())
                change(*delegate);
            reloadRows();
        };
    };
    connect(menu, &GridContextMenu::undoEdit, this, editBy([=, this](auto &delegate) {
                delegate.setCellValue(row, column, queryResult()->value(row, column));
            }));
    connect(menu, &GridContextMenu::setNull, this,
            editBy([=](auto &delegate) { delegate.setCellValue(row, column, {}); }));
    connect(menu, &GridContextMenu::deleteRow, this, editBy([=](auto &delegate) { delegate.deleteRows({ row }); }));
    connect(menu, &GridContextMenu::undeleteRow, this, editBy([=](auto &delegate) { delegate.undeleteRow(row); }));
    connect(menu, &GridContextMenu::edit, this, [=, this] {
        if (onCellDoubleClick)
            onCellDoubleClick(row, column);
    });
    connect(menu, &GridContextMenu::bringToLocal, this, [=, this] {
        if (onBringRowToLocal)
            onBringRowToLocal(row);
    });
    connect(menu, &GridContextMenu::copyValue, this, [=, this] { m_exporter->copyValue(row, column); });
    connect(menu, &GridContextMenu::copyResults, this, &DataGridViewController::copyResults);
    connect(menu, &GridContextMenu::exportResults, this, &DataGridViewController::showExportPanel);
    connect(menu, &GridContextMenu::autoFitColumns, m_table, &DataGridTableView::fitColumns);
    connect(menu, &GridContextMenu::resetColumnWidths, m_table, &DataGridTableView::resetColumnWidths);
    // In another result the row's number would name another row.
    connect(m_model, &DataGridModel::modelAboutToBeReset, menu, &QMenu::close);
    menu->popup(globalPosition);
}

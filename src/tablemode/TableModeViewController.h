#pragma once

#include "inspectors/CellInspector.h"
#include "model/SnapshotRoot.h"
#include "model/engine/DatabaseEngine.h"
#include "tablemode/UnifiedFooterView.h"

#include <QCoroTask>
#include <functional>

class DataGridViewController;
class EmptyStateView;
class FilterBarView;
class InsetErrorBanner;
class ProgressBarView;
class QStackedWidget;
class RowDetailPanel;
class RowDraft;
class RowEditor;
class RowEditors;
class TablePager;
class ToastManager;

/// One table, page by page: the grid with its filters and its search, the open row beside it, and the views of the
/// table's structure.
class TableModeViewController final : public BNThemedView {
    Q_OBJECT
public:
    explicit TableModeViewController(QWidget *parent = nullptr);
    ~TableModeViewController() override;

    /// "Bring to Local…" is offered only when this is set before the table is loaded.
    std::function<void(const SnapshotRoot &)> onBringRowToLocal;

    /// Shows the first page, without sorts. Its only filter is `initialFilter`, an SQL condition that the program wrote.
    void loadTable(const TableInfo &table, std::shared_ptr<SQLDatabaseEngine> engine,
                   const QString &initialFilter = {});
    /// The loaded table after a reconnect or a change of the schema: page, filters, sorts and the open row stay. Gives
    /// false and does nothing when both are what it has.
    bool setEngine(std::shared_ptr<SQLDatabaseEngine> engine, const TableInfo &table);
    /// Fetches the page and counts again.
    void refresh();

    /// Of the rows that hold texts which are not saved.
    QStringList unsavedRows() const;
    bool holdsRowEdits() const { return !unsavedRows().isEmpty(); }
    /// Before a table of another database is loaded: what was typed stays to be read, and can no longer be saved.
    void strandRowEdits();
    bool isBusy() const;
    void stop();
    /// Why the columns, indexes and keys could not be read again. Nothing, where they could.
    void showStructureProblem(const QString &problem);

signals:
    /// The first sort, filter or edit since the table was loaded.
    void userInteracted();
    void busyChanged(bool isBusy);
    /// The table's columns, indexes, keys or DDL have come into sight, in place of its rows or of another tab. Others may
    /// have changed them since they were read.
    void structureShown();

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    QWidget *makeDataPage();
    void connectPager();
    void connectGrid();
    void connectBars();
    void connectRowPanel();

    void showTable();
    void showTab(TableViewTab tab);
    void showStructure();
    void showState();
    void showPage(const QueryResult &page, const QueryResult &shown, const QString &sql, bool keepColumns);
    void showPageFailure(const QString &message);
    void pauseCountingIfInTheWay();

    RowDraft rowAt(qsizetype row) const;
    /// Where the row stands among those that are shown; -1 when it is not one of them.
    qsizetype placeOf(const RowEditor &row) const;
    QueryResult rowsUnderNewKeys() const;
    void markOpenRow();
    void browseReferencedRow(qsizetype row, int column);
    void queryReferencedRow(int column);
    void bringToLocal(const RowDraft &row);
    void reportUserInteraction();

    TablePager *m_pager;
    RowEditors *m_rows;
    QStackedWidget *m_pages;
    DataGridViewController *m_grid;
    FilterBarView *m_filterBar;
    InsetErrorBanner *m_errorBanner = nullptr;
    EmptyStateView *m_failureView;
    UnifiedFooterView *m_footer;
    RowDetailPanel *m_rowPanel;
    ProgressBarView *m_progressBar;
    ToastManager *m_toasts;
    CellInspector m_inspector { JSONInspectorSurface::tableMode };
    TableViewTab m_currentTab = TableViewTab::data;
    QString m_structureProblem;
    bool m_hasReportedInteraction = false;
};

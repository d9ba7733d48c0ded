#pragma once

#include "grid/sorting/ColumnSort.h"
#include "model/SchemaInfo.h"
#include "model/export/ResultExport.h"
#include "model/result/QueryResult.h"

#include <QWidget>
#include <functional>

class DataGridEditingDelegate;
class DataGridModel;
class DataGridTableView;
class GridSearch;
class GridSorting;
class GridStrip;
class QToolButton;
class ResultExporter;

/// The one view of query results. It never asks a database and changes no data: its host does.
///
/// Rows and columns are always the result's own, however the user has sorted the rows or moved the columns.
class DataGridViewController final : public QWidget {
    Q_OBJECT
public:
    explicit DataGridViewController(QWidget *parent = nullptr);
    ~DataGridViewController() override;

    // A host sets the callbacks that it needs; the grid offers only what is set.

    /// Asked first when a cell is opened by a double click or Return; true when the host has shown it.
    std::function<bool(qsizetype row, int column)> onCellInspect;
    /// The user wants to edit a cell of an editable row.
    std::function<void(qsizetype row, int column)> onCellDoubleClick;
    /// Ctrl+click, which then does not select.
    std::function<void(qsizetype row, int column)> onCellCommandClick;
    std::function<void(qsizetype row)> onRowSelected;
    std::function<void(qsizetype row)> onBringRowToLocal;
    /// The host sorts and answers with `refreshResult`. Without it the grid sorts the loaded rows itself.
    std::function<void(const QList<ColumnSort> &sorts)> onSortChanged;

    /// Builds the columns anew. The sorts of a host stay; the grid's own stay only for the same query.
    void showResult(const QueryResult &result, const QString &sql);
    /// Other rows for the same columns, which keep their order and widths. The same query keeps its scroll position and
    /// its current cell, by `findAgain`.
    void refreshResult(const QueryResult &result, const QString &sql);
    /// Also forgets the column definitions.
    void clear();
    const std::optional<QueryResult> &queryResult() const;
    /// The query of that result.
    const QString &sql() const { return m_sql; }
    /// Forgets what the user has clicked in the header, without telling `onSortChanged`.
    void resetSorts();

    /// The line with the query's text and the export button; on at first.
    void setShowsStickyHeader(bool shows);
    /// The shown table's own columns: they give the headers their types and the menu its hints.
    void setColumnDefinitions(const std::optional<QList<ColumnDefinition>> &definitions);

    /// Turns editing on, or off with nullptr.
    void setEditingDelegate(DataGridEditingDelegate *delegate);
    /// After the delegate's pending changes have changed.
    void reloadRows();

    /// Where the row of an earlier result stands in this one, by the primary key among the column definitions, or else by
    /// all its values; -1 when it is not here.
    qsizetype findAgain(const QueryResult &former, qsizetype row) const;

    /// A pending edit wins over what was loaded. NULL out of range.
    DatabaseValue cellValue(qsizetype row, int column) const;
    /// In this widget, for anchoring popovers. Empty out of range.
    QRect cellRect(qsizetype row, int column) const;
    /// Of the cell that was last clicked or reached by keys.
    QRect currentCellRect() const;
    /// Ascending.
    QList<qsizetype> selectedRows() const;
    /// Selects this row alone and scrolls to it.
    void selectRow(qsizetype row);
    /// The same without scrolling.
    void markRow(qsizetype row);
    void clearSelection();
    /// They are tinted as edited cells are.
    void setUnsavedRows(const QList<qsizetype> &rows);

    /// Searches on a worker, goes to the first match and answers with `searchChanged`. Rows that are shown later are
    /// searched too, which leaves the selection alone. An empty query ends the search.
    void search(const QString &query);
    // They wrap around, and give the match's number, counted from 1; 0 without matches.
    qsizetype nextSearchMatch();
    qsizetype previousSearchMatch();

    /// Said before each result by a host that goes on showing rows which its query no longer finds: exports leave them out.
    void setFoundRows(const QueryResult &rows);
    /// The rows that a host has in all, where the grid shows one page of them. Exports name both numbers, or say that they
    /// hold the first ones of an `unknownRowCount`.
    void setTotalRows(std::optional<qint64> total);
    // They take the loaded rows in the order shown, without pending edits, and do nothing when there are none.
    void showExportPanel();
    void copyResults(ExportFormat format);
    /// To a file, which ends with the grid.
    bool isExporting() const;

signals:
    /// `current` counts from 1, and is 0 without matches.
    void searchChanged(qsizetype total, qsizetype current);

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void buildStickyHeader();
    void connectTable();
    void setResult(const std::optional<QueryResult> &result, const QString &sql);
    void updateStrips();
    void updateHeaderTypes();
    std::optional<ColumnDefinition> definitionOf(int column) const;
    qsizetype rowOf(const QModelIndex &index) const;
    QModelIndex indexOf(qsizetype row, int column) const;
    void openCell(const QModelIndex &index);
    void sortByColumn(int column);
    void restorePlace();
    void showMenu(const QModelIndex &index, const QPoint &globalPosition);

    DataGridModel *m_model;
    GridStrip *m_stickyHeader = nullptr;
    QToolButton *m_exportButton = nullptr;
    GridStrip *m_rowLimitNote = nullptr;
    GridSearch *m_search = nullptr;
    GridSorting *m_sorting = nullptr;
    ResultExporter *m_exporter = nullptr;
    DataGridTableView *m_table = nullptr;
    /// What the user was looking at before the same query gave newer rows, which have yet to be sorted.
    struct Place {
        qsizetype row;
        int column;
        bool isSelected;
        /// Without it the row is scrolled to.
        std::optional<QPoint> corner;
    };
    std::optional<Place> m_place;
    QString m_sql;
    std::optional<QList<ColumnDefinition>> m_columnDefinitions;
    bool m_showsStickyHeader = true;
};

#pragma once

#include "grid/table/CellTextPainter.h"

#include <QTableView>

class DataGridModel;
class GridSearch;
class TypedHeaderView;

/// The table of a grid. It paints whole frames itself, since a delegate for each cell takes several times as long.
class DataGridTableView final : public QTableView {
    Q_OBJECT
public:
    DataGridTableView(DataGridModel *model, const GridSearch *search, QWidget *parent);

    /// Gets a click with Ctrl alone, and says whether it took it; else the click selects as usual.
    std::function<bool(const QModelIndex &)> takesCommandClick;

    TypedHeaderView *header() const { return m_header; }

    /// As wide as the title and the first rows need.
    void fitColumns();
    void resetColumnWidths();

    /// Selects its row alone and scrolls to it.
    void showCell(const QModelIndex &index);

    /// The result's own, as the host counts them.
    void setUnsavedRows(const QList<qsizetype> &rows);

    void keyboardSearch(const QString &) override { } // would read every row

signals:
    /// That of the cursor, whenever it or the selection has changed.
    void rowSelected(int position);
    /// By a double click or Return.
    void cellOpened(const QModelIndex &index);
    void copyRequested(const QModelIndex &index);
    /// The index is invalid on the header and beside the rows.
    void menuRequested(const QModelIndex &index, const QPoint &globalPosition);

protected:
    void scrollContentsBy(int dx, int dy) override;
    void paintEvent(QPaintEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index, const QEvent *event) const override;
    void setSelection(const QRect &rect, QItemSelectionModel::SelectionFlags command) override;
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;
    int sizeHintForColumn(int column) const override;

private:
    struct VisibleColumn {
        int index;
        int left;
        int width;
    };

    void followSettings();
    QList<VisibleColumn> columnsIn(const QRect &area) const;
    void paintRow(QPainter &painter, int position, bool isSelected, const QList<VisibleColumn> &columns);
    std::optional<QColor> tintOf(int position, qsizetype row, int column) const;

    DataGridModel *m_model;
    const GridSearch *m_search;
    TypedHeaderView *m_header;
    CellTextPainter m_textPainter;
    QList<qsizetype> m_unsavedRows;
    bool m_isPressTaken = false;
};

#include "tablemode/structure/SchemaListView.h"

#include "ui/Labels.h"
#include "ui/feedback/EmptyStateView.h"

#include <QHeaderView>
#include <QPainter>
#include <QStyledItemDelegate>
#include <QTableView>
#include <QVBoxLayout>

using namespace DesignTokens;

namespace {

using Column = SchemaListView::Column;
using Row = SchemaListView::Row;

constexpr int cellPadding = Metric::gap;

class ListModel final : public QAbstractTableModel {
public:
    ListModel(QList<Column> columns, QList<Row> rows, QObject *parent)
        : QAbstractTableModel(parent),
          m_columns(std::move(columns)),
          m_rows(std::move(rows))
    {
    }

    const Column &column(int column) const { return m_columns[column]; }
    const SchemaListCell &cell(const QModelIndex &index) const { return m_rows[index.row()][index.column()]; }

    int naturalWidth(int column) const
    {
        constexpr int widest = 360;
        int width = m_columns[column].width;
        for (const Row &row : m_rows)
            width = std::max(width, row[column].width() + 2 * cellPadding);
        return std::min(width, widest);
    }

    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : int(m_rows.size()); }
    int columnCount(const QModelIndex & = {}) const override { return int(m_columns.size()); }

    QVariant data(const QModelIndex &index, int role) const override
    {
        if (role == Qt::DisplayRole)
            return cell(index).text();
        if (role == Qt::ToolTipRole && cell(index).width() + 2 * cellPadding > naturalWidth(index.column()))
            return plainToolTip(cell(index).text());
        return {};
    }

    QVariant headerData(int section, Qt::Orientation orientation, int role) const override
    {
        if (orientation == Qt::Horizontal && role == Qt::DisplayRole)
            return m_columns[section].heading.toUpper();
        return {};
    }

private:
    QList<Column> m_columns;
    QList<Row> m_rows;
};

class CellDelegate final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const auto &model = static_cast<const ListModel &>(*index.model());
        const SchemaListCell &cell = model.cell(index);
        QRect rect = option.rect.adjusted(cellPadding, 0, -cellPadding, 0);
        if (model.column(index.column()).alignment == Qt::AlignHCenter)
            rect.setLeft(rect.left() + std::max(0, rect.width() - cell.width()) / 2);
        painter->save();
        cell.draw(*painter, rect);
        painter->restore();
    }
};

/// Its headings stand exactly over the texts of the cells.
class ListHeader final : public QHeaderView {
public:
    ListHeader() : QHeaderView(Qt::Horizontal) { setFixedHeight(Metric::tableHeader); }

protected:
    void paintSection(QPainter *painter, const QRect &rect, int section) const override
    {
        painter->fillRect(rect, Color::windowBackground);
        painter->fillRect(rect.left(), rect.bottom(), rect.width(), 1, Color::separator);
        painter->setFont(Font::captionSemibold());
        painter->setPen(Color::secondaryLabel);
        painter->drawText(rect.adjusted(cellPadding, 0, -cellPadding, 0),
                          static_cast<const ListModel *>(model())->column(section).alignment | Qt::AlignVCenter,
                          model()->headerData(section, Qt::Horizontal).toString());
    }
};

class ListTable final : public QTableView {
public:
    ListTable(const QList<Column> &columns, const QList<Row> &rows)
    {
        auto *model = new ListModel(columns, rows, this);
        setHorizontalHeader(new ListHeader);
        setModel(model);
        setItemDelegate(new CellDelegate(this));
        setFrameShape(QFrame::NoFrame);
        setShowGrid(false);
        setAlternatingRowColors(true);
        setSelectionMode(NoSelection);
        setTabKeyNavigation(false);
        setHorizontalScrollMode(ScrollPerPixel);
        verticalHeader()->hide();
        verticalHeader()->setDefaultSectionSize(Metric::tableRow);
        horizontalHeader()->setSectionResizeMode(QHeaderView::Fixed);

        for (int column = 0; column < model->columnCount(); ++column) {
            setColumnWidth(column, model->naturalWidth(column));
            if (columns[column].stretches)
                m_stretchingColumn = column;
        }
        m_leastStretchedWidth = columnWidth(m_stretchingColumn);
    }

protected:
    // The header's own stretching would squeeze the names away in a narrow window.
    void resizeEvent(QResizeEvent *event) override
    {
        const int others = horizontalHeader()->length() - columnWidth(m_stretchingColumn);
        setColumnWidth(m_stretchingColumn, std::max(m_leastStretchedWidth, viewport()->width() - others));
        QTableView::resizeEvent(event);
    }

private:
    int m_stretchingColumn = 0;
    int m_leastStretchedWidth = 0;
};

}

SchemaListView::SchemaListView(const QList<Column> &columns, const QList<Row> &rows, const QString &title,
                               QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent)
{
    QWidget *content;
    if (rows.isEmpty())
        content = new EmptyStateView("tray", "No " + title.toLower() + " found", {});
    else
        content = new ListTable(columns, rows);
    content->setAccessibleName(title);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(content);
    setFocusProxy(content);
}

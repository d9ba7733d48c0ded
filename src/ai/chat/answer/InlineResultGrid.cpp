#include "ai/chat/answer/InlineResultGrid.h"

#include "ai/chat/conversation/ChatMessage.h"
#include "ui/Commands.h"
#include "ui/Labels.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHeaderView>
#include <QScrollBar>

using namespace DesignTokens;

namespace {

constexpr int mostVisibleRows = 10;
constexpr int widestColumn = 240;
constexpr int wholeTextRole = Qt::UserRole;

class ResultModel final : public QAbstractTableModel {
public:
    ResultModel(CellResult result, QObject *parent) : QAbstractTableModel(parent), m_result(std::move(result)) { }

    int rowCount(const QModelIndex &) const override
    {
        return int(std::min<qsizetype>(m_result.rows->count(), mostChatRows));
    }
    int columnCount(const QModelIndex &) const override { return int(m_result.columns.size()); }

    QVariant headerData(int section, Qt::Orientation orientation, int role) const override
    {
        return orientation == Qt::Horizontal && role == Qt::DisplayRole ? m_result.columns.value(section) : QVariant();
    }

    QVariant data(const QModelIndex &index, int role) const override
    {
        const auto value = [&] { return m_result.value(index.row(), index.column()); };
        switch (role) {
        case Qt::DisplayRole: return excerpt(value().displayText(), 100, 1);
        case Qt::ToolTipRole: return plainToolTip(excerpt(value().displayText(), 1000, 12));
        case wholeTextRole: return value().displayText();
        case Qt::ForegroundRole:
            return value().kind() == CellValue::Kind::null ? QColor(Color::tertiaryLabel) : QVariant();
        default: return {};
        }
    }

private:
    CellResult m_result;
};

}

InlineResultGrid::InlineResultGrid(const CellResult &result)
{
    setAccessibleName("Query results");
    setModel(new ResultModel(result, this));
    setFont(Font::monoSmall());
    setFrameShape(NoFrame);
    setShowGrid(false);
    setWordWrap(false);
    setTabKeyNavigation(false);
    setSelectionMode(ContiguousSelection);
    setHorizontalScrollMode(ScrollPerPixel);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    verticalHeader()->hide();
    verticalHeader()->setDefaultSectionSize(Metric::tableRow);

    QHeaderView *header = horizontalHeader();
    header->setFont(Font::captionSemibold());
    header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    header->setHighlightSections(false);
    header->setFixedHeight(Metric::tableHeader);
    header->setResizeContentsPrecision(2 * mostVisibleRows);
    for (int column = 0; column < header->count(); ++column)
        setColumnWidth(
            column,
            std::min(widestColumn, std::max(sizeHintForColumn(column) + Metric::gap, header->sectionSizeHint(column))));
    header->setStretchLastSection(true);

    fitHeight();
    connect(horizontalScrollBar(), &QScrollBar::rangeChanged, this, &InlineResultGrid::fitHeight);
    handleCommand(this, Command::copy, [this] { copySelection(); });
    handleCommand(this, Command::selectAll, [this] { selectAll(); });
}

void InlineResultGrid::fitHeight()
{
    setFixedHeight(Metric::tableHeader + std::min(model()->rowCount(), mostVisibleRows) * Metric::tableRow
                   + (horizontalScrollBar()->maximum() > 0 ? Metric::scrollBar : 0));
}

void InlineResultGrid::copySelection() const
{
    QModelIndexList cells = selectedIndexes();
    if (cells.isEmpty())
        return;
    std::sort(cells.begin(), cells.end());
    QString text;
    for (const QModelIndex &cell : cells) {
        if (cell != cells.first())
            text += cell.column() == cells.first().column() ? '\n' : '\t';
        text += cell.data(wholeTextRole).toString();
    }
    QGuiApplication::clipboard()->setText(text);
}

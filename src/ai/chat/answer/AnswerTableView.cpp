#include "ai/chat/answer/AnswerTableView.h"

#include "ai/chat/answer/ChatText.h"
#include "ui/look/BNThemedView.h"

#include <QGridLayout>
#include <QScrollBar>

using namespace DesignTokens;

static constexpr int widestCell = 180;

AnswerTableView::AnswerTableView()
{
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    connect(horizontalScrollBar(), &QScrollBar::rangeChanged, this, &AnswerTableView::fitHeight);
}

void AnswerTableView::setRows(const std::vector<AnswerBlock> &rows)
{
    if (m_rows.empty() || rows.size() < m_rows.size() || rows.front() != m_rows.front())
        clear();
    // Else showing each cell would lay out all the others.
    m_grid->setEnabled(false);
    const int columns = int(rows.front().children.size());
    for (size_t row = 0; row < rows.size(); ++row) {
        if (row < m_rows.size() && rows[row] == m_rows[row])
            continue;
        // The second line of the grid is the divider.
        const int line = row == 0 ? 0 : int(row) + 1;
        for (int column = 0; column < std::min(columns, int(rows[row].children.size())); ++column) {
            const QLayoutItem *item = row < m_rows.size() ? m_grid->itemAtPosition(line, column) : nullptr;
            if (!item && rows[row].children[column].text.isEmpty())
                continue;
            auto *cell = item ? static_cast<ChatText *>(item->widget())
                              : new ChatText(row == 0 ? Font::headerSemibold() : Font::body());
            if (!item)
                m_grid->addWidget(cell, line, column, Qt::AlignLeft | Qt::AlignTop);
            cell->setRuns(rows[row].children[column].text);
            cell->fitWidth(widestCell);
            cell->show();
        }
    }
    m_rows = rows;
    m_grid->setEnabled(true);
    m_grid->activate();
    fitHeight();
}

void AnswerTableView::clear()
{
    m_rows.clear();
    auto *content = new QWidget;
    m_grid = new QGridLayout(content);
    m_grid->setContentsMargins({});
    m_grid->setHorizontalSpacing(16);
    m_grid->setVerticalSpacing(4);
    m_grid->setSizeConstraint(QLayout::SetFixedSize);
    auto *divider = new BNThemedView(Color::separator);
    divider->setFixedHeight(1);
    m_grid->addWidget(divider, 1, 0, 1, -1);
    setWidget(content);
    content->show();
}

void AnswerTableView::fitHeight()
{
    setFixedHeight(widget()->height() + (horizontalScrollBar()->maximum() > 0 ? Metric::scrollBar : 0));
}

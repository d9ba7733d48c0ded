#include "tabcontent/results/StatusBarView.h"

#include "platform/text/TimeText.h"
#include "ui/Labels.h"

#include <QBoxLayout>

using namespace DesignTokens;

StatusBarView::StatusBarView(QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::TopEdge, parent),
      m_rowCount(new ElidedLabel({}, Font::caption())),
      m_executionTime(new Label({}, Font::caption()))
{
    setFixedHeight(Metric::statusBar);
    m_rowCount->setObjectName("rowCount");
    m_executionTime->setObjectName("executionTime");
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(16, 1, 16, 0);
    row->setSpacing(m_rowCount->fontMetrics().horizontalAdvance(' ')); // the two read as one line
    row->addWidget(m_rowCount);
    row->addWidget(m_executionTime);
    row->addStretch();
}

void StatusBarView::setFigures(const QueryResult &result, bool reachedRowLimit, const QString &name)
{
    m_rowCount->setText((name.isEmpty() ? "" : name + ": ") + (reachedRowLimit ? "first " : "")
                        + result.counts().text());
    m_executionTime->setText("· " + durationText(result.executionTime)
                             + (result.database.isEmpty() ? "" : " · " + result.database));
}

void StatusBarView::setText(const QString &text)
{
    m_rowCount->setText(text);
    m_executionTime->setText({});
}

#include "tabcontent/results/ResultPickerBar.h"

#include "platform/text/Characters.h"
#include "ui/Labels.h"
#include "ui/controls/SegmentedPicker.h"

#include <QBoxLayout>
#include <QScrollArea>
#include <QScrollBar>

using namespace DesignTokens;

static constexpr int barHeight = 64;

ResultPickerBar::ResultPickerBar(QWidget *parent)
    : BNThemedView(Color::controlBackground, Qt::BottomEdge, parent),
      m_summary(new ElidedLabel({}, Font::captionMedium(), Color::secondaryLabel)),
      m_segments(new SegmentedPicker),
      m_scrollArea(new QScrollArea)
{
    setFixedHeight(barHeight);
    m_summary->setObjectName("resultSummary");
    m_segments->setAccessibleName("Query results");
    connect(m_segments, &SegmentedPicker::picked, this, &ResultPickerBar::picked);

    m_scrollArea->setFrameShape(QFrame::NoFrame);
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    m_scrollArea->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_scrollArea->setFixedHeight(Metric::controlHeight + Metric::scrollBar);
    m_scrollArea->setWidget(m_segments);
    m_scrollArea->viewport()->setAutoFillBackground(false);
    m_segments->setAutoFillBackground(false);

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(Metric::gap, 4, Metric::gap, 1);
    column->setSpacing(4);
    column->addWidget(m_summary);
    column->addWidget(m_scrollArea);
    hide();
}

void ResultPickerBar::setResults(const QList<SQLStatementResult> &results)
{
    setHidden(results.size() < 2);
    if (isHidden())
        return;
    QStringList labels;
    for (const SQLStatementResult &statement : results)
        labels.append(QString("Result %1 · ").arg(labels.size() + 1) + beginningOf(statement.sql));
    m_segments->setSegments(labels);
    constexpr int longestToolTip = 2000;
    for (int index = 0; index < results.size(); ++index)
        m_segments->setSegmentToolTip(index, plainToolTip(results.at(index).sql.left(longestToolTip)));
    m_segments->setCurrentIndex(0);
    m_segments->adjustSize();
    m_scrollArea->horizontalScrollBar()->setValue(0);
    m_summary->setText(QString("%1 statements executed · %1 results").arg(results.size()));
}

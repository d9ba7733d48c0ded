#include "tablemode/UnifiedFooterView.h"

#include "platform/text/CountText.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SegmentedPicker.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

UnifiedFooterView::UnifiedFooterView(QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::TopEdge, parent),
      m_tabs(new SegmentedPicker({ "Data", "Structure", "Indexes", "FK", "DDL" })),
      m_range(new ElidedLabel({}, Font::caption(), Color::secondaryLabel)),
      m_previous(makeSymbolButton("chevron.left", "Previous page")),
      m_page(new Label({}, Font::caption())),
      m_next(makeSymbolButton("chevron.right", "Next page")),
      m_pageSizeCaption(new Label("Rows:", Font::caption(), Color::secondaryLabel)),
      m_pageSize(new QComboBox),
      m_unsavedRows(new QPushButton(symbol("exclamationmark.triangle.fill", Color::systemOrange), {})),
      m_filterIndicator(new QPushButton)
{
    setFixedHeight(Metric::footer);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // opening a row must not widen the window
    for (QWidget *control : std::initializer_list<QWidget *> { m_tabs, m_pageSize, m_unsavedRows, m_filterIndicator }) {
        control->setProperty("small", true);
        control->setFont(Font::caption());
    }
    m_tabs->setAccessibleName("Part of the table");
    connect(m_tabs, &SegmentedPicker::picked, this, [this](int index) { emit tabPicked(TableViewTab(index)); });

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(Metric::gap, 0, Metric::gap, 0);
    row->setSpacing(12);
    row->addWidget(m_tabs, 0, Qt::AlignLeft);
    row->addWidget(m_rowControls = makeRowControls(), 1);
}

QWidget *UnifiedFooterView::makeRowControls()
{
    m_page->setAlignment(Qt::AlignCenter);
    m_page->setMinimumWidth(60);
    connect(m_previous, &QToolButton::clicked, this, [this] { emit pagePicked(m_currentPage - 1); });
    connect(m_next, &QToolButton::clicked, this, [this] { emit pagePicked(m_currentPage + 1); });
    m_pageSize->setAccessibleName("Rows per page");
    m_pageSize->addItems({ "50", "100", "200", "500" });
    connect(m_pageSize, &QComboBox::currentTextChanged, this,
            [this](const QString &size) { emit pageSizePicked(size.toLongLong()); });
    m_unsavedRows->setIconSize({ 12, 12 });
    connect(m_unsavedRows, &QPushButton::clicked, this, &UnifiedFooterView::unsavedRowsClicked);
    m_filterIndicator->setIconSize({ 12, 12 });
    connect(m_filterIndicator, &QPushButton::clicked, this, &UnifiedFooterView::filterIndicatorClicked);

    auto *controls = new QWidget;
    auto *row = new QHBoxLayout(controls);
    row->setContentsMargins({});
    row->setSpacing(4);
    // The range changes its width with every page, and would move the arrows from under the pointer if it came first.
    for (QWidget *control : std::initializer_list<QWidget *> { m_previous, m_page, m_next, m_range })
        row->addWidget(control);
    row->addStretch();
    row->addWidget(m_unsavedRows);
    row->addWidget(m_pageSizeCaption);
    row->addWidget(m_pageSize);
    row->addWidget(m_filterIndicator);
    return controls;
}

void UnifiedFooterView::setState(const State &state)
{
    m_tabs->setCurrentIndex(int(state.selectedTab));
    m_rowControls->setVisible(state.selectedTab == TableViewTab::data);

    m_currentPage = state.position.pagination.currentPage;
    if (!state.showsEarlierRows)
        m_shownPosition = state.position;
    m_range->setText(state.delay.isEmpty() ? m_shownPosition.rangeLabel() : state.delay);
    m_page->setText(m_shownPosition.pageLabel());
    m_previous->setEnabled(m_currentPage > 1);
    m_next->setEnabled(m_currentPage < state.position.lastPage());
    const QSignalBlocker notByTheUser(m_pageSize);
    m_pageSize->setCurrentText(QString::number(state.position.pagination.pageSize));
    m_unsavedRows->setVisible(!state.unsavedRows.isEmpty());
    m_unsavedRows->setText(counted(state.unsavedRows.size(), "unsaved row"));
    m_unsavedRows->setToolTip(plainToolTip(errorExcerpt(state.unsavedRows.join('\n'))));
    showActiveFilters(state.activeFilterCount);
}

void UnifiedFooterView::showActiveFilters(qsizetype count)
{
    m_filterIndicator->setText(count > 0 ? QString("Filters (%1)").arg(count) : "Filter");
    m_filterIndicator->setDefault(count > 0);
    m_filterIndicator->setIcon(
        symbol("line.3.horizontal.decrease", count > 0 ? Color::accentFillText : Color::secondaryLabel));
}

void UnifiedFooterView::resizeEvent(QResizeEvent *)
{
    constexpr int widthForCaption = 760;
    constexpr int widthForPageSize = 660;
    m_pageSizeCaption->setVisible(width() >= widthForCaption);
    m_pageSize->setVisible(width() >= widthForPageSize);
}

#include "tablemode/filter/FilterBarView.h"

#include "tablemode/filter/FilterPillView.h"
#include "tablemode/filter/FilterRowView.h"
#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"

#include <QApplication>
#include <QBoxLayout>
#include <QPushButton>

using namespace DesignTokens;

FilterBarView::FilterBarView(QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::BottomEdge, parent),
      m_rowList(new QVBoxLayout(this)),
      m_buttonLine(new QHBoxLayout),
      m_add(new QPushButton(symbol("plus"), "Add filter")),
      m_clearAll(new QPushButton("Clear all"))
{
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // many pills must not widen the window
    for (QPushButton *button : { m_add, m_clearAll }) {
        button->setProperty("small", true);
        button->setFont(Font::caption());
    }
    m_add->setFlat(true);
    connect(m_add, &QPushButton::clicked, this, &FilterBarView::addFilter);
    connect(m_clearAll, &QPushButton::clicked, this, &FilterBarView::clearAll);

    m_buttonLine->addWidget(m_add);
    m_buttonLine->addStretch();
    m_buttonLine->addWidget(m_clearAll);
    m_rowList->setContentsMargins(12, Metric::gap, 12, Metric::gap);
    m_rowList->setSpacing(4);
    m_rowList->addLayout(m_buttonLine);
}

void FilterBarView::setFilters(const FilterSet &filters)
{
    m_filters = filters;
    showFilters();
}

void FilterBarView::setColumns(const QStringList &columns)
{
    m_columns = columns;
    for (FilterRowView *row : std::as_const(m_rows))
        row->setColumns(columns);
}

void FilterBarView::addFilter()
{
    const FilterCondition filter { .column = m_columns.value(0) };
    m_filters.conditions.append(filter);
    showFilters();
    m_rows[filter.id]->setFocus();
}

void FilterBarView::editFilter(const FilterCondition &filter)
{
    std::ranges::replace_if(
        m_filters.conditions, [&filter](const FilterCondition &each) { return each.id == filter.id; }, filter);
}

void FilterBarView::setFilterState(QUuid id, FilterState state)
{
    const auto filter = std::ranges::find(m_filters.conditions, id, &FilterCondition::id);
    if (filter == m_filters.conditions.end())
        return;
    filter->state = state;
    if (state == FilterState::editing) {
        showFilters();
        m_rows[id]->setFocus();
        return;
    }
    apply();
    emit focusReleased(); // on a button of this bar, a second Return would open a condition
}

void FilterBarView::removeFilter(QUuid id)
{
    m_filters.conditions.removeIf([id](const FilterCondition &filter) { return filter.id == id; });
    apply();
}

void FilterBarView::clearAll()
{
    m_filters = { .combinator = m_filters.combinator };
    apply();
}

void FilterBarView::toggleCombinator()
{
    using enum FilterCombinator;
    m_filters.combinator = m_filters.combinator == and_ ? or_ : and_;
    if (m_pills.size() > 1)
        apply();
    else
        showFilters();
}

void FilterBarView::apply()
{
    showFilters();
    emit applied(m_filters);
}

void FilterBarView::showFilters()
{
    showRows();
    showPills();
    showInitialFilter();
    m_clearAll->setVisible(!m_filters.conditions.isEmpty() || m_initialFilterPill);
}

void FilterBarView::showRows()
{
    QHash<QUuid, FilterRowView *> unused = std::exchange(m_rows, {});
    for (const FilterCondition &filter : m_filters.inState(FilterState::editing)) {
        FilterRowView *row = unused.take(filter.id);
        if (!row) {
            row = makeRow(filter);
            m_rowList->insertWidget(int(m_rows.size()), row);
            row->show();
        }
        const bool isFirst = filter.id == m_filters.conditions.first().id;
        row->setCombinator(isFirst ? std::nullopt : std::optional(m_filters.combinator));
        m_rows.insert(filter.id, row);
    }
    for (FilterRowView *row : std::as_const(unused))
        discard(row);
}

FilterRowView *FilterBarView::makeRow(const FilterCondition &filter)
{
    const QUuid id = filter.id;
    auto *row = new FilterRowView(filter, m_columns);
    connect(row, &FilterRowView::edited, this, &FilterBarView::editFilter);
    connect(row, &FilterRowView::combinatorToggled, this, &FilterBarView::toggleCombinator);
    connect(row, &FilterRowView::applyRequested, this, [=, this] { setFilterState(id, FilterState::applied); });
    connect(row, &FilterRowView::removeRequested, this, [=, this] { removeFilter(id); });
    return row;
}

void FilterBarView::showPills()
{
    m_pills.clear();
    if (m_pillLine)
        discard(std::exchange(m_pillLine, nullptr));
    const QList<FilterCondition> filters = m_filters.inState(FilterState::applied);
    if (filters.isEmpty())
        return;

    m_pillLine = new QWidget;
    auto *line = new QHBoxLayout(m_pillLine);
    line->setContentsMargins({});
    line->setSpacing(Metric::gap);
    for (const FilterCondition &filter : filters) {
        if (line->count() > 0) {
            line->addWidget(new Label(rawValue(m_filters.combinator), Font::footnoteMedium(), Color::secondaryLabel));
        }
        const QUuid id = filter.id;
        auto *pill = new FilterPillView(filter);
        connect(pill, &FilterPillView::editRequested, this, [=, this] { setFilterState(id, FilterState::editing); });
        connect(pill, &FilterPillView::removeRequested, this, [=, this] { removeFilter(id); });
        line->addWidget(pill);
        m_pills.insert(id, pill);
    }
    line->addStretch();
    m_rowList->insertWidget(int(m_rows.size()), m_pillLine);
    m_pillLine->show();
}

/// Apart from the other pills, because their combinator does not bind it.
void FilterBarView::showInitialFilter()
{
    if (m_initialFilterPill)
        discard(std::exchange(m_initialFilterPill, nullptr));
    if (m_filters.initialFilter.isEmpty())
        return;
    auto *pill = new FilterPillView(m_filters.initialFilter);
    connect(pill, &FilterPillView::removeRequested, this, [this] {
        m_filters.initialFilter.clear();
        apply();
    });
    m_buttonLine->insertWidget(0, m_initialFilterPill = pill);
    pill->show();
}

void FilterBarView::discard(QWidget *view)
{
    handOverKeyboard(view, [this] { return m_add; });
    m_rowList->removeWidget(view);
    view->hide();
    view->deleteLater(); // the request may have come from inside it
}

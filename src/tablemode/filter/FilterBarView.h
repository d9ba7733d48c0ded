#pragma once

#include "tablemode/filter/FilterSet.h"
#include "ui/look/BNThemedView.h"

#include <QHash>

class FilterPillView;
class FilterRowView;
class QHBoxLayout;
class QPushButton;
class QVBoxLayout;

/// The conditions of a table: a row for each that is being edited, a pill for each that is applied.
class FilterBarView final : public BNThemedView {
    Q_OBJECT
public:
    explicit FilterBarView(QWidget *parent = nullptr);

    void setFilters(const FilterSet &filters);
    /// The ones to choose from. Filters that are being edited stay as they are.
    void setColumns(const QStringList &columns);

signals:
    /// The query must run again. Until then a condition that was opened for editing stays in force as it was.
    void applied(const FilterSet &filters);
    /// The condition that had the keyboard has been applied.
    void focusReleased();

private:
    void addFilter();
    void editFilter(const FilterCondition &filter);
    void setFilterState(QUuid id, FilterState state);
    void removeFilter(QUuid id);
    void clearAll();
    void toggleCombinator();
    void apply();

    void showFilters();
    void showRows();
    FilterRowView *makeRow(const FilterCondition &filter);
    void showPills();
    void showInitialFilter();
    void discard(QWidget *view);

    FilterSet m_filters;
    QStringList m_columns;
    QHash<QUuid, FilterRowView *> m_rows;
    QHash<QUuid, FilterPillView *> m_pills;
    QVBoxLayout *m_rowList;
    QWidget *m_pillLine = nullptr;
    QHBoxLayout *m_buttonLine;
    QWidget *m_initialFilterPill = nullptr;
    QPushButton *m_add;
    QPushButton *m_clearAll;
};

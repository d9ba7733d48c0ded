#pragma once

#include "tablemode/filter/FilterCondition.h"

/// The conditions of one table, in the order in which they were added, and the one word that joins them.
struct FilterSet {
    QList<FilterCondition> conditions;
    FilterCombinator combinator = FilterCombinator::and_;
    /// The SQL condition with which the table was opened, written by the program; may be empty. It narrows whatever
    /// the conditions find.
    QString initialFilter;

    qsizetype activeCount() const { return inState(FilterState::applied).size() + (initialFilter.isEmpty() ? 0 : 1); }

    QList<FilterCondition> inState(FilterState state) const
    {
        QList<FilterCondition> found = conditions;
        found.removeIf([state](const FilterCondition &condition) { return condition.state != state; });
        return found;
    }
};

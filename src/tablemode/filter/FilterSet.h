#pragma once

#include "tablemode/filter/FilterCondition.h"

/// The conditions of one table, in the order in which they were added, and the one word that joins them.
struct FilterSet {
    QList<FilterCondition> conditions;
    FilterCombinator combinator = FilterCombinator::and_;

    QList<FilterCondition> inState(FilterState state) const
    {
        QList<FilterCondition> found = conditions;
        found.removeIf([state](const FilterCondition &condition) { return condition.state != state; });
        return found;
    }
};

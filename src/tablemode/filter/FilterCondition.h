#pragma once

#include "platform/RawValue.h"

#include <QUuid>

/// How the applied conditions are joined. The raw value is the SQL keyword and the text shown.
enum class FilterCombinator { and_, or_ };
constexpr auto rawValues(FilterCombinator) { return std::array { "AND", "OR" }; }

/// The raw value is the text shown.
enum class FilterOperator {
    equals,
    notEquals,
    contains,
    startsWith,
    isEmpty,
    isNotEmpty,
    greaterThan,
    lessThan,
    greaterOrEqual,
    lessOrEqual,
    between,
    isNull,
    isNotNull,
    isTrue,
    isFalse,
    before,
    after,
};
constexpr auto rawValues(FilterOperator)
{
    return std::array { "equals",      "not equals", "contains", "starts with", "is empty", "is not empty",
                        ">",           "<",          ">=",       "<=",          "between",  "is null",
                        "is not null", "is true",    "is false", "before",      "after" };
}

bool takesValue(FilterOperator op);

/// Only applied conditions take part in the query.
enum class FilterState { editing, applied };

/// One condition of the filter bar. Views find it by its `id`.
struct FilterCondition {
    QUuid id = QUuid::createUuid();
    QString column;
    FilterOperator op = FilterOperator::contains;
    /// As typed. For `between`: the low bound, a comma, the high bound.
    QString value;
    FilterState state = FilterState::editing;

    bool operator==(const FilterCondition &) const = default;
};

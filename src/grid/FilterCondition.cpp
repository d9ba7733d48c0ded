#include "grid/FilterCondition.h"

using enum FilterOperator;

bool takesValue(FilterOperator op)
{
    return !QList { isEmpty, isNotEmpty, isNull, isNotNull, isTrue, isFalse }.contains(op);
}

QList<FilterOperator> availableOperators(ColumnType type)
{
    switch (type) {
    case ColumnType::text: return { contains, equals, notEquals, startsWith, isEmpty, isNotEmpty, isNull, isNotNull };
    case ColumnType::numeric:
        return { equals, notEquals, greaterThan, lessThan, greaterOrEqual, lessOrEqual, between, isNull, isNotNull };
    case ColumnType::boolean: return { isTrue, isFalse, isNull, isNotNull };
    case ColumnType::date: return { equals, before, after, between, isNull, isNotNull };
    case ColumnType::unknown: break;
    }
    return allCases<FilterOperator>();
}

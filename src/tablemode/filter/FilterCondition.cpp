#include "tablemode/filter/FilterCondition.h"

using enum FilterOperator;

bool takesValue(FilterOperator op)
{
    return !QList { isEmpty, isNotEmpty, isNull, isNotNull, isTrue, isFalse }.contains(op);
}

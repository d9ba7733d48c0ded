#include "support/Testing.h"
#include "tablemode/filter/FilterCondition.h"
#include "tablemode/paging/PaginationState.h"

TEST(PaginationState, CountsPagesAndNamesTheRange)
{
    const std::tuple<PaginationState, qint64, QString> cases[] {
        { { 3, 200, 0 }, 1, "No rows" },          { { 1, 200, 1 }, 1, "1-1 of 1" },
        { { 1, 200, 200 }, 1, "1-200 of 200" },   { { 2, 200, 201 }, 2, "201-201 of 201" },
        { { 2, 200, 450 }, 3, "201-400 of 450" }, { { 3, 200, 450 }, 3, "401-450 of 450" },
    };
    for (const auto &[state, pages, label] : cases) {
        EXPECT_EQ(state.totalPages(), pages) << label;
        EXPECT_EQ(state.rangeLabel(), label);
    }
}

TEST(FilterCondition, HasAnIdentityAndKnowsWhichOperatorsTakeAValue)
{
    for (const FilterOperator op : allCases<FilterOperator>())
        EXPECT_EQ(takesValue(op), !rawValue(op).startsWith("is ")) << rawValue(op);
    EXPECT_NE(FilterCondition(), FilterCondition());
}

#include "model/engine/QueryPlanReaders.h"

#include "support/Testing.h"

TEST(QueryPlanReaders, ReadPostgreSQLNodesAndKeepTheRestAsText)
{
    const QueryPlanNode expected {
        .nodeType = "Sort",
        .totalCost = 12,
        .planRows = 1234,
        .planWidth = 4,
        .sortKey = QStringList { "a", "b DESC" },
        .children = { { .nodeType = "Unknown", .relation = "t", .planRows = std::numeric_limits<qint64>::max() } },
        .extra = { { "Output", R"(["a"])" }, { "Parallel Aware", "false" }, { "Sort Method", "quicksort" } },
    };
    EXPECT_EQ(parsePostgreSQLPlan(R"([{"Plan": {"Node Type": "Sort", "Total Cost": 12, "Plan Rows": 1234.7,
        "Plan Width": 4.0, "Actual Loops": 1.5, "Filter": 3, "Sort Key": ["a", "b DESC"], "Output": ["a"],
        "Parallel Aware": false, "Sort Method": "quicksort",
        "Plans": [{"Relation Name": "t", "Schema": "public", "Plan Rows": 1e30, "Plans": [{}, 1]}]}}])"),
              expected);
}

TEST(QueryPlanReaders, ReadTheTablesOfMySQLAndMariaDB)
{
    const QueryPlanNode first { .nodeType = "ALL", .relation = "a", .planRows = 10, .filter = "x > 1" };
    const QueryPlanNode second { .nodeType = "ref", .relation = "b", .planRows = 2, .indexName = "b_x" };
    const QueryPlanNode expected { .nodeType = "Query Block",
                                   .totalCost = 12.35,
                                   .children = { { .nodeType = "Query Block", .children = { first } },
                                                 { .nodeType = "Query Block", .children = { second } } } };
    EXPECT_EQ(parseMySQLPlan(R"({"query_block": {"cost_info": {"query_cost": "12.35"}, "nested_loop": [
        {"table": {"table_name": "a", "access_type": "ALL", "rows_examined_per_scan": 10, "attached_condition": "x > 1"}},
        {"other": {}},
        {"table": {"table_name": "b", "access_type": "ref", "rows": 2, "key": "b_x", "cost_info": {"query_cost": 1}}}]}})"),
              expected);
}

TEST(QueryPlanReaders, GiveNothingForOtherShapes)
{
    for (const char *json :
         { "", "{", "3", "[]", "{}", R"([{}, {"Plan": {}}])", R"([{"Plan": {}}, 1])", R"({"query_block": []})" }) {
        EXPECT_FALSE(parsePostgreSQLPlan(json)) << json;
        EXPECT_FALSE(parseMySQLPlan(json)) << json;
    }
}

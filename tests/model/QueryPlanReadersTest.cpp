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

TEST(QueryPlanReaders, NamePostgreSQLStepsAsTheServerDoes)
{
    const std::pair<const char *, const char *> cases[] {
        { R"("Node Type": "ModifyTable", "Operation": "Delete")", "Delete" },
        { R"("Node Type": "Aggregate", "Strategy": "Hashed", "Partial Mode": "Partial")", "Partial HashAggregate" },
        { R"("Node Type": "Aggregate", "Strategy": "Sorted", "Partial Mode": "Finalize")", "Finalize GroupAggregate" },
        { R"("Node Type": "Aggregate", "Strategy": "Plain", "Partial Mode": "Simple")", "Aggregate" },
        { R"("Node Type": "Seq Scan", "Parallel Aware": true)", "Parallel Seq Scan" },
    };
    for (const auto &[fields, name] : cases)
        EXPECT_EQ(parsePostgreSQLPlan(QString(R"([{"Plan": {%1}}])").arg(fields))->nodeType, name);
}

TEST(QueryPlanReaders, ReadTheTablesOfMySQLAndMariaDB)
{
    const QueryPlanNode first { .nodeType = "ALL", .relation = "a", .planRows = 10, .filter = "x > 1" };
    const QueryPlanNode second { .nodeType = "ref", .relation = "b", .planRows = 2, .indexName = "b_x" };
    const QueryPlanNode expected { .nodeType = "Query Block", .totalCost = 12.35, .children = { first, second } };
    EXPECT_EQ(parseMySQLPlan(R"({"query_block": {"cost_info": {"query_cost": "12.35"}, "nested_loop": [
        {"table": {"table_name": "a", "access_type": "ALL", "rows_examined_per_scan": 10, "attached_condition": "x > 1"}},
        {"other": {}},
        {"table": {"table_name": "b", "access_type": "ref", "rows": 2, "key": "b_x", "cost_info": {"query_cost": 1}}}]}})"),
              expected);
}

TEST(QueryPlanReaders, FindEveryTableOfMySQLWhateverHoldsIt)
{
    const QueryPlanNode subquery { .nodeType = "Attached Subqueries",
                                   .children = { { .nodeType = "Query Block",
                                                   .children = { { .nodeType = "index", .relation = "b" } } } } };
    const QueryPlanNode table { .nodeType = "ALL", .relation = "a", .children = { subquery } };
    const QueryPlanNode grouping { .nodeType = "Grouping Operation", .children = { table } };
    const QueryPlanNode expected {
        .nodeType = "Query Block",
        .totalCost = 3,
        .children
        = { { .nodeType = "Ordering Operation", .sortKey = QStringList { "a.x desc" }, .children = { grouping } } }
    };
    EXPECT_EQ(
        parseMySQLPlan(R"({"query_block": {"select_id": 1, "cost_info": {"query_cost": "3"}, "ordering_operation": {
        "using_filesort": true, "sort_key": "a.x desc", "grouping_operation": {"nested_loop": [{"table": {
            "table_name": "a", "access_type": "ALL", "attached_subqueries": [{"dependent": true, "query_block": {
                "table": {"table_name": "b", "access_type": "index", "used_columns": ["x"]}}}]}}]}}}})"),
        expected);
    const QueryPlanNode empty { .nodeType = "Query Block", .children = { { .nodeType = "Impossible WHERE" } } };
    EXPECT_EQ(parseMySQLPlan(R"({"query_block": {"table": {"message": "Impossible WHERE"}}})"), empty);
}

TEST(QueryPlanReaders, GiveNothingForOtherShapes)
{
    for (const char *json : { "", "{", "3", "[]", "{}", R"([{}, {"Plan": {}}])", R"([{"Plan": {}}, 1])",
                              R"({"query_block": []})", R"({"query_block": {"filesort": {}}})" }) {
        EXPECT_FALSE(parsePostgreSQLPlan(json)) << json;
        EXPECT_FALSE(parseMySQLPlan(json)) << json;
    }
}

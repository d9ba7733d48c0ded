#include "engines/mongo/MongoCommands.h"
#include "engines/mongo/MongoExplainPlan.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "support/Testing.h"

namespace {

/// "FETCH(IXSCAN)"
QString outline(const QueryPlanNode &node)
{
    QStringList children;
    for (const QueryPlanNode &child : node.children)
        children.append(outline(child));
    return node.nodeType + node.relation.value_or("") + (children.isEmpty() ? "" : '(' + children.join(' ') + ')');
}

}

TEST(MongoExplain, WrapsEachKindOfRequest)
{
    const std::pair<QString, QString> cases[] {
        { "db.c.find({z: 1.0, a: 2}).sort({b: 1, a: -1}).skip(2).limit(10).project({a: 1})",
          R"({"find":"c","filter":{"z":1.0,"a":2},"limit":10,"projection":{"a":1},"skip":2,"sort":{"b":1,"a":-1}})" },
        { R"(db.getCollection('%2"').find().limit(0))", R"({"find":"%2\"","filter":{}})" },
        { "db.c.findOne()", R"({"find":"c","filter":{},"limit":1})" },
        { "db.c.aggregate([{$skip: 1}, {$limit: 2}])",
          R"({"aggregate":"c","cursor":{},"pipeline":[{"$skip":1},{"$limit":2}]})" },
        { "db.c.countDocuments({a: 1})", R"({"count":"c","query":{"a":1}})" },
        { R"(db.c.distinct("a"))", R"({"distinct":"c","key":"a","query":{}})" },
    };
    const auto command
        = [](const MongoRequest &request) { return makeExplainCommand(request, ExplainVerbosity::queryPlanner); };
    for (const auto &[statement, explained] : cases)
        EXPECT_EQ(command(MongoShellParser::parse(statement)),
                  R"({"explain":)" + explained + R"(,"verbosity":"queryPlanner"})");

    EXPECT_TRUE(
        command({ MongoRequest::Count { "c" }, ExplainVerbosity::executionStats }).endsWith(R"("executionStats"})"));
    EXPECT_EQ(failureOf([&] { command({ MongoRequest::RunCommand { "{}" } }); }),
              "Unsupported operation: runCommand cannot be wrapped with explain");
    EXPECT_EQ(failureOf([&] { command({ MongoRequest::Find { "c", R"({}, "drop": "c")" } }); }),
              R"(Query failed: Invalid filter JSON: Unexpected ",")");
}

TEST(MongoExplain, FindsTheTreeInEachShapeOfReply)
{
    const std::pair<QString, QString> cases[] {
        { R"({"queryPlanner": {"winningPlan": {"stage": "OR", "inputStages": [{"stage": "A"}, 1, {}]}}})",
          "OR(A UNKNOWN)" },
        { R"({"queryPlanner": {"winningPlan": {"stage": "A"}}, "executionStats": {"executionStages": {"stage": "B"}}})",
          "B" },
        { R"({"queryPlanner": {"winningPlan": {"queryPlan": {"stage": "GROUP"}, "slotBasedPlan": {}}}})", "GROUP" },
        { R"({"stages": [{"$cursor": {"queryPlanner": {"winningPlan": {"stage": "A"}}}}, {}, {"$group": {}, "$a": 1}]})",
          "PIPELINE($cursor(A) $group)" },
        { R"({"queryPlanner": {"winningPlan": {"stage": "MERGE", "shards": [
              {"shardName": "s1", "winningPlan": {"stage": "A"}}, {"executionStages": {}}]}}})",
          "MERGE(<SHARD>s1(A) <SHARD><shard>(UNKNOWN))" },
        { R"({"queryPlanner": {}, "executionStats": {"executionStages": {"stage": "SHARD_MERGE", "shards": [
              {"shardName": "s1", "nReturned": 1, "executionStages": {"stage": "A"}}]}}})",
          "SHARD_MERGE(<SHARD>s1(A))" },
        { R"({"shards": {"z": {"winningPlan": {"stage": "A"}}, "a": 1}})", "SHARDS(<SHARD>z(A) <SHARD>a(UNKNOWN))" },
        { R"({"shards": {"x": {"queryPlanner": {"winningPlan": {"stage": "A"}}}, "y": {"stages": [{"$sort": {}}]}}})",
          "SHARDS(<SHARD>x(A) <SHARD>y(PIPELINE($sort)))" },
        { R"({"queryPlanner": {}, "executionStats": {"executionStages": {"stage": "nlj",
              "innerStage": {"stage": "seek"}, "outerStage": {"stage": "ixseek"}}}})",
          "nlj(ixseek seek)" },
        { R"({"queryPlanner": {}})", "" },
        { "[1]", "" },
        { "not JSON", "" },
    };
    for (const auto &[reply, expected] : cases)
        EXPECT_EQ(outline(parseMongoExplainPlan(reply).value_or(QueryPlanNode())), expected) << reply;
}

TEST(MongoExplain, ReadsTheFiguresOfAStage)
{
    const auto plan = parseMongoExplainPlan(R"({"queryPlanner": {"winningPlan": {"stage": "IXSCAN",
        "executionTimeMillisEstimate": {"$numberDouble": "1.5"}, "nReturned": {"$numberInt": "3"}, "docsExamined": 7.9,
        "keysExamined": {"$numberLong": "5000000000"}, "indexName": "b_1_a_-1", "filter": {"z": "x", "a": {"$numberInt": "2"}},
        "keyPattern": {"b": {"$numberInt": "1"}, "a": {"$numberInt": "-1"}}, "isUnique": true, "direction": "forward"}}})");
    ASSERT_TRUE(plan);
    EXPECT_EQ(plan->actualTotalTime, 1.5);
    EXPECT_EQ(plan->actualRows, 3);
    EXPECT_EQ(plan->docsExamined, 7);
    EXPECT_EQ(plan->keysExamined, 5'000'000'000);
    EXPECT_EQ(plan->indexName, "b_1_a_-1");
    EXPECT_EQ(plan->filter, R"({"a":2,"z":"x"})");
    EXPECT_EQ(plan->keyPattern, R"({"b":1,"a":-1})");
    EXPECT_EQ(plan->extra, (QMap<QString, QString> { { "direction", "forward" }, { "isUnique", "1" } }));

    const auto pipeline = parseMongoExplainPlan(R"({"stages": [{"$sort": {}, "nReturned": {"$numberLong": "9"},
        "executionTimeMillisEstimate": {"$numberLong": "4"}}]})");
    ASSERT_TRUE(pipeline);
    EXPECT_EQ(pipeline->children.at(0).actualRows, 9);
    EXPECT_EQ(pipeline->children.at(0).actualTotalTime, 4);
}

/*
 * Calls the MongoDB tools for agents against a test server that records the commands it receives.
 * The tests compare both the text of a reply and what was sent, since a limit or a key order shows
 * only there. Writing pipelines depend on a setting, and a call that names a connection other than
 * the one in the window is turned down.
 */
#include "BridgeTest.h"

#include "support/MongoServer.h"

namespace {

struct MongoTools : BridgeTest {
    MongoTools()
    {
        mongo.insertOrders("orders", 3);
        openInWindow(mongo.database());
    }

    // arguments is taken by value, so adding the database and the collection does not change the
    // caller's object.
    static QString onOrders(const QString &name, Json arguments)
    {
        arguments.update({ { "database", "shop" }, { "collection", "orders" } });
        return tool(name, arguments);
    }

    static QString aggregate(const char *pipeline) { return onOrders("mongo_aggregate", { { "pipeline", pipeline } }); }

    MongoServer mongo;
};

}

TEST_F(MongoTools, ListAndFindInTheWindowsConnection)
{
    mongo.createView("big", "orders");
    EXPECT_EQ(tool("mongo_list_databases"), "shop");
    EXPECT_EQ(tool("mongo_list_collections", { { "database", "shop" } }), "big\tview\norders\tcollection");
    // The SQL tool has to name the kind of connection instead of sending the text to the server.
    EXPECT_THAT(query("SELECT 1").toStdString(), testing::HasSubstr("a MongoDB connection"));

    mongo.insert("plain", R"([{"_id": 1}, {"_id": 2}, {"_id": 3}])");
    // Sorted downwards the ids are 3, 2, 1, and skipping one leaves 2 and 1.
    EXPECT_EQ(tool("mongo_find",
                   { { "database", "shop" },
                     { "collection", "plain" },
                     { "projection", R"({"_id": 1})" },
                     { "sort", R"({"_id": -1})" },
                     { "skip", 1 } }),
              "[\n  { \"_id\" : { \"$numberInt\" : \"2\" } },\n  { \"_id\" : { \"$numberInt\" : \"1\" } }\n]");
    EXPECT_EQ(jsonBytes(mongo.commands("find").last().at("projection")), R"({"_id":1})");
    // No limit was given, so 100 is sent. The 5000 asked for below is cut to 1000.
    EXPECT_EQ(mongo.commands("find").last().at("limit"), 100);
    EXPECT_EQ(onOrders("mongo_find", { { "filter", R"({"_id": 9})" }, { "limit", 5000 } }), "[]");
    EXPECT_EQ(mongo.commands("find").last().at("limit"), 1000);

    // The server's message holds an address with a password, so the agent gets a general text in
    // its place.
    mongo.setFailureReply("find", "cannot reach mongodb+srv://ann:pw@host");
    EXPECT_EQ(onOrders("mongo_find", Json::object()), "-32003: Database operation failed.");
}

TEST_F(MongoTools, APipelineKeepsItsOrderAndWritesOnlyWhenAllowed)
{
    // Compared again after the loop: a refused pipeline must not reach the server at all.
    const qsizetype before = mongo.commands("aggregate").size();
    for (const char *pipeline : { R"([{"$out": "copy"}])", R"([{"$match": {}}, {"\u0024merge": {"into": "copy"}}])",
                                  R"([{"$out\u0000": "copy"}])", R"([{"$facet": {"a": [{"$out": "copy"}]}}])" })
        EXPECT_EQ(aggregate(pipeline), writesDisabled) << pipeline;
    EXPECT_EQ(mongo.commands("aggregate").size(), before);

    // The sort has to run by total first. A JSON type that orders its keys would put _id in front
    // and change the result, so the order is also checked in the command that was sent.
    EXPECT_EQ(aggregate(R"([{"$sort": {"total": -1, "_id": 1}}, {"$limit": 1}, {"$project": {"_id": 1}}])"),
              "[\n  { \"_id\" : { \"$numberInt\" : \"3\" } }\n]");
    EXPECT_EQ(jsonBytes(mongo.commands("aggregate").last().at("pipeline")[0]), R"({"$sort":{"total":-1,"_id":1}})");

    settings().setValue(mcpAllowWrites, true);
    aggregate(R"([{"$out": "copy"}])");
    EXPECT_EQ(jsonBytes(mongo.commands("aggregate").last().at("pipeline")), R"([{"$out":"copy"}])");
}

TEST_F(MongoTools, APipelineThatWritesCountsAsTheUsersWorkAndKeepsOffConnectionsThatTheAgentDoesNotMean)
{
    settings().setValue(mcpAllowWrites, true);
    const Json writing { { "database", "shop" }, { "collection", "orders" }, { "pipeline", R"([{"$out": "copy"}])" } };
    // Keeps the pipeline running so that it can be seen as unfinished work. The reply is read
    // before the second check, because only then has the call ended.
    mongo.holdBack("aggregate");
    SocketCall call = beginTool("mongo_aggregate", writing);
    ASSERT_TRUE(eventually([this] { return mongo.heldCount() == 1; }));
    EXPECT_TRUE(connections.unfinishedWork());
    mongo.release();
    textOf(std::move(call));
    EXPECT_FALSE(connections.unfinishedWork());

    MongoServer production;
    // The id of the first connection, taken before the window moves on to the other server.
    const QUuid meant = mongo.database().connection.id;
    openInWindow(production.database());
    const std::pair<const char *, Json> calls[] {
        { "mongo_aggregate", writing },
        { "mongo_aggregate", { { "database", "shop" }, { "collection", "orders" }, { "pipeline", "[]" } } },
        { "mongo_find", { { "database", "shop" }, { "collection", "orders" } } },
        { "mongo_list_collections", { { "database", "shop" } } },
        { "mongo_list_databases", Json::object() },
    };
    for (auto [name, arguments] : calls) {
        // Writes are allowed at this point, so the refusal comes from the id alone. The second
        // attempt shows that asking again does not get the call through.
        arguments["connection_id"] = meant;
        for (int attempt = 0; attempt < 2; ++attempt)
            EXPECT_THAT(tool(name, arguments).toStdString(), testing::HasSubstr("Not run")) << name;
    }
    EXPECT_THAT(production.commands("aggregate"), testing::IsEmpty());
}

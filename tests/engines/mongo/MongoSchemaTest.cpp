#include "MongoEngineFixture.h"

using MongoSchema = MongoEngineFixture;

namespace {

/// "_id:int32! name:string?": "!" marks the key, "?" what may be null.
QString columnsOf(const SchemaInfo &schema, const QString &collection)
{
    QStringList columns;
    for (const ColumnDefinition &column : schema.find("shop", collection)->columns)
        columns.append(column.name + ':' + column.dataType + (column.isPrimaryKey ? "!" : "")
                       + (column.isNullable ? "?" : ""));
    return columns.join(' ');
}

}

TEST_F(MongoSchema, AViewAnEmptyDatabaseAndMixedTypesAreAllListed)
{
    server.insert("mixed", R"([{"_id": 1, "tie": "x", "most": "x", "gap": 1, "nulls": null, "some": null},
                               {"_id": 2, "tie": 1, "most": 1, "nulls": null, "some": [1]},
                               {"_id": 3, "tie": true, "most": 2, "gap": 1, "nulls": null, "some": [], "late": {}}])");
    server.insert("Zero", "[]");
    server.insert("system.profile", "[]");
    server.createView("adults", "mixed");
    for (const char *database : { "empty", "admin", "local", "config" })
        server.createDatabase(database);
    run("db.runCommand({createIndexes: 'mixed', indexes: [{key: {tie: 1, gap: -1}, name: 'pair', unique: true}, "
        "{key: {late: 1}, name: 'part', unique: true, partialFilterExpression: {gap: 'x'}}]})");

    using Kind = MongoCollectionEntry::Kind;
    EXPECT_EQ(wait(engine->listDatabases()), (QStringList { "shop", "empty" }));
    EXPECT_EQ(wait(engine->listCollections("shop")),
              (QList<MongoCollectionEntry> { { "Zero" }, { "adults", Kind::view }, { "mixed" } }));

    const SchemaInfo schema = wait(engine->fetchSchema());
    ASSERT_EQ(schema.tables().size(), 3);
    EXPECT_EQ(schema.schemas.last(), SchemaEntry { "empty" });
    EXPECT_EQ(columnsOf(schema, "mixed"),
              "_id:int32! tie:string most:int32 gap:int32? nulls:null? some:array? late:object?");
    EXPECT_EQ(columnsOf(schema, "adults"), columnsOf(schema, "mixed"));
    EXPECT_EQ(columnsOf(schema, "Zero"), "_id:objectId!");
    EXPECT_EQ(schema.find("shop", "adults")->kind, SchemaTableKind::view);
    EXPECT_EQ(schema.find("shop", "mixed")->kind, SchemaTableKind::collection);
    const QList<IndexInfo> &indexes = schema.find("shop", "mixed")->indexes;
    EXPECT_THAT(indexes, testing::Contains(IndexInfo { "pair", { "tie", "gap" }, true, "btree" }));
    EXPECT_EQ(indexes.last().coverage().remove(' '), R"(lateWHERE{"gap":"x"})");
}

TEST_F(MongoSchema, ACollectionIsSampledOnceForEachConnectionAlsoWhenThatFails)
{
    server.insert("users", R"([{"_id": 1}])");
    server.setFailureReply("find", "not authorized");
    EXPECT_EQ(columnsOf(wait(engine->fetchSchema()), "users"), "_id:objectId!");
    server.setReply("find", "");
    EXPECT_EQ(columnsOf(wait(engine->fetchSchema()), "users"), "_id:objectId!");
    ASSERT_EQ(server.commands("find").size(), 1);
    EXPECT_EQ(server.commands("find").first()["limit"], 50);

    wait(engine->disconnect());
    wait(engine->connect());
    EXPECT_EQ(columnsOf(wait(engine->fetchSchema()), "users"), "_id:int32!");
}

TEST_F(MongoSchema, AStoppedSampleIsNotRemembered)
{
    server.insert("users", R"([{"_id": 1}])");
    server.holdBack("find");
    std::stop_source stop;
    const auto fetch = engine->fetchSchema(stop.get_token());
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    stop.request_stop();
    EXPECT_EQ(failureOf([&] { wait(fetch); }), "Query was cancelled");
    server.release();
    EXPECT_EQ(columnsOf(wait(engine->fetchSchema()), "users"), "_id:int32!");
}

TEST_F(MongoSchema, NobodyWaitsForTheSamples)
{
    server.insert("users", R"([{"_id": 1}])");
    server.holdBack("find");
    const auto fetch = engine->fetchSchema();
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    EXPECT_EQ(wait(engine->fetchNames()).tables().value(0).name, "users");
    EXPECT_FALSE(fetch.isFinished());
    server.release();
    EXPECT_EQ(columnsOf(wait(fetch), "users"), "_id:int32!");
}

TEST_F(MongoSchema, WhatMayNotBeListedIsSkipped)
{
    server.insert("users", R"([{"_id": 1}])");
    server.setFailureReply("listIndexes", "no");
    EXPECT_EQ(columnsOf(wait(engine->fetchSchema()), "users"), "_id:int32!");
    const Json listing = server.commands("listCollections").first();
    EXPECT_TRUE(listing["nameOnly"] == true && listing["authorizedCollections"] == true);
    server.setFailureReply("listCollections", "no");
    EXPECT_THAT(wait(engine->fetchSchema()).schemas, testing::IsEmpty());
    server.setFailureReply("listDatabases", "no");
    EXPECT_EQ(failureOf([this] { wait(engine->fetchSchema()); }), "Query failed: listDatabases: no");
}

TEST_F(MongoSchema, ManyCollectionsAreReadSideBySideAndStoppedTogether)
{
    QStringList expected;
    for (int number = 10; number < 30; ++number) {
        server.insert(QString::number(number), QString(R"([{"_id": 1, "f%1": true}])").arg(number));
        expected << QString("%1 f%1").arg(number);
    }
    const auto startHeld = [this](std::stop_token stop) {
        server.holdBack("find");
        const auto fetch = engine->fetchSchema(stop);
        EXPECT_TRUE(eventually([this] { return server.heldCount() > 4; }));
        return fetch;
    };
    std::stop_source stop;
    const auto stopped = startHeld(stop.get_token());
    stop.request_stop();
    EXPECT_EQ(failureOf([&] { wait(stopped); }), "Query was cancelled");
    EXPECT_TRUE(eventually([this] { return server.heldCount() == 0; }));

    const auto fetch = startHeld({});
    server.release();
    QStringList found;
    for (const TableInfo &table : wait(fetch).tables())
        found << table.name + ' ' + table.columns.last().name;
    EXPECT_EQ(found, expected);
    EXPECT_TRUE(eventually([this] { return server.connectionCount() == 1; }));
}

TEST_F(MongoSchema, ALostServerIsNoRefusal)
{
    auto doomed = std::make_unique<MongoServer>();
    doomed->insert("users", "[]");
    doomed->holdBack("listCollections");
    engine = std::make_shared<MongoEngine>(doomed->database().connection);
    wait(engine->connect());
    const auto fetch = engine->fetchSchema();
    ASSERT_TRUE(eventually([&] { return doomed->heldCount() == 1; }));
    doomed.reset();
    EXPECT_THROW(wait(fetch), DatabaseError);
}

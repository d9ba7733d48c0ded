#include "MongoEngineFixture.h"

using MongoDamage = MongoEngineFixture;

TEST_F(MongoDamage, AWrongByteInAReplyNeverEndsTheProgram)
{
    const QByteArray sound = MongoServer::toBSON(R"({"ok": 1, "cursor": {"id": 0, "ns": "shop.c", "firstBatch": [
        {"s": "x", "d": {"a": [1.5]}, "c": {"$code": "f", "$scope": {"g": 1}}}]},
        "$clusterTime": {"clusterTime": {"$timestamp": {"t": 1, "i": 1}}, "signature": {"keyId": 1}}})");
    server.setReplyBytes("find", sound);
    EXPECT_EQ(run("db.c.find()").rowCount, 1);
    int refusals = 0;
    for (qsizetype position = 0; position < sound.size(); ++position) {
        QByteArray damaged = sound;
        ++damaged[position];
        server.setReplyBytes("find", damaged);
        refusals += failureOf([this] { run("db.c.find()"); })
            == "Query failed: MongoDB cursor: The server's reply is damaged.";
    }
    EXPECT_GT(refusals, 50);
    EXPECT_EQ(run("db.runCommand({ping: 1})").rowCount, 1);
}

TEST_F(MongoDamage, AWrongByteInAServersGreetingIsNamed)
{
    QByteArray greeting
        = MongoServer::toBSON(R"({"ok": 1, "minWireVersion": 0, "maxWireVersion": 21, "hosts": ["127.0.0.1:1"]})");
    greeting[greeting.size() - 2] = 1; // the end of "hosts"
    server.setReplyBytes("hello", greeting);
    const auto next = std::make_shared<MongoEngine>(server.database().connection);
    EXPECT_THAT(failureOf([&next] { wait(next->connect()); }).toStdString(),
                testing::HasSubstr("The server's reply is damaged."));
}

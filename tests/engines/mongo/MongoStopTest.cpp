#include "MongoEngineFixture.h"

namespace {

using MongoStop = MongoEngineFixture;

class MongoWithoutSessions : public MongoEngineFixture {
protected:
    MongoWithoutSessions() : MongoEngineFixture({ .hasSessions = false }) { }
};

class MongoFrozenServer : public MongoEngineFixture {
protected:
    MongoFrozenServer() : MongoEngineFixture({ .hasOwnProcess = true }) { }
};

/// The driver by itself would wait five minutes.
template <typename T> QString promptFailureOf(QFuture<T> future)
{
    if (!eventually([&future] { return future.isFinished(); }, 20'000))
        return "It did not end";
    return failureOf([&future] { future.waitForFinished(); });
}

const QString cancelled = "Query was cancelled";
const QString unconfirmed = DatabaseError::cancelUnconfirmed(false).message();

}

TEST_F(MongoStop, EndsTheRequestOnTheServerAndSparesTheNext)
{
    server.insert("c", R"([{"_id": 1}])");
    server.holdBack("find");
    std::stop_source stopRunning, stopWaiting;
    const auto running = start("db.c.find()", stopRunning.get_token());
    const auto waiting = start("db.c.aggregate([])", stopWaiting.get_token());
    const auto next = start(R"(db.c.distinct("_id"))");
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));

    stopWaiting.request_stop();
    EXPECT_EQ(promptFailureOf(waiting), cancelled);
    EXPECT_FALSE(running.isFinished());

    stopRunning.request_stop();
    EXPECT_EQ(promptFailureOf(running), cancelled);
    EXPECT_TRUE(eventually([this] { return server.heldCount() == 0; }));
    EXPECT_EQ(wait(next).rowCount, 1);
    EXPECT_TRUE(server.commands("aggregate").isEmpty());
}

TEST_F(MongoStop, FreesTheEngineAlsoWhenTheServerRefusesToKill)
{
    server.holdBack("find");
    server.setFailureReply("killSessions", "not supported");
    std::stop_source stop;
    const auto running = start("db.c.find()", stop.get_token());
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    stop.request_stop();
    EXPECT_EQ(promptFailureOf(running), unconfirmed);
    EXPECT_EQ(table("db.c.countDocuments()"), "count:int64 | 0");
}

TEST_F(MongoStop, DisconnectingStopsWhatRunsAndClosesAllConnections)
{
    server.holdBack("aggregate");
    const auto running = start("db.c.countDocuments()");
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    const auto first = engine->disconnect();
    EXPECT_EQ(promptFailureOf(engine->disconnect()), "");
    EXPECT_EQ(promptFailureOf(first), "");
    EXPECT_EQ(promptFailureOf(running), cancelled);
    EXPECT_TRUE(eventually([this] { return server.heldCount() == 0 && server.connectionCount() == 0; }));
    EXPECT_EQ(promptFailureOf(start("db.c.find()")), "Not connected to database");
}

TEST_F(MongoStop, EndsAConnectThatHangs)
{
    server.holdBack("ping");
    std::stop_source stop;
    const auto connecting = std::make_shared<MongoEngine>(server.database().connection)->connect(stop.get_token());
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    stop.request_stop();
    EXPECT_EQ(promptFailureOf(connecting), cancelled);
}

TEST_F(MongoWithoutSessions, AnswersAndCanBeLeftBehind)
{
    server.insert("c", R"([{"_id": 1}])");
    EXPECT_EQ(wait(engine->fetchSchema()).tables().size(), 1);
    server.holdBack("find");
    std::stop_source stop;
    const auto running = start("db.c.find()", stop.get_token());
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    stop.request_stop();
    EXPECT_EQ(promptFailureOf(running), unconfirmed);
    EXPECT_EQ(table("db.c.countDocuments()"), "count:int64 | 1");
}

TEST_F(MongoFrozenServer, HoldsUpNeitherDisconnectingNorDroppingAnEngine)
{
    const auto idle = std::make_shared<MongoEngine>(server.database().connection);
    auto dropped = std::make_shared<MongoEngine>(server.database().connection);
    wait(idle->connect());
    wait(dropped->connect());
    server.holdBack("find");
    const auto running = start("db.c.find()");
    ASSERT_TRUE(eventually([this] { return server.heldCount() == 1; }));
    server.freeze();

    dropped.reset();
    EXPECT_EQ(promptFailureOf(engine->disconnect()), "");
    EXPECT_EQ(promptFailureOf(running), unconfirmed);
    EXPECT_EQ(promptFailureOf(idle->disconnect()), "");
}

TEST_F(MongoFrozenServer, IsFoundOutInTheTimeToConnectWhichBindsNoQuery)
{
    Connection connection = server.database().connection;
    connection.connectionString
        = QString("mongodb://127.0.0.1:%1/?connectTimeoutMS=500&serverSelectionTimeoutMS=500").arg(server.port());
    engine = std::make_shared<MongoEngine>(connection);
    wait(engine->connect());

    server.holdBack("find");
    const auto slow = start("db.c.find()");
    EXPECT_FALSE(eventually([&slow] { return slow.isFinished(); }, 1'000));
    server.release();
    EXPECT_EQ(promptFailureOf(slow), "");

    server.freeze();
    EXPECT_THAT(promptFailureOf(engine->checkConnection()).toStdString(), testing::StartsWith("Connection failed: "));
}

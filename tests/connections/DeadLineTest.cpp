#include "connections/ConnectionManager.h"
#include "model/engine/SessionWork.h"
#include "support/CuttingRelay.h"
#include "support/LoopbackClient.h"
#include "support/MariaDBServer.h"
#include "support/PostgreSQLServer.h"
#include "support/SSHServer.h"
#include "support/Testing.h"

#include <QSignalSpy>

namespace {

/// A session whose way to the server leads through a relay.
class FarSession {
public:
    explicit FarSession(const TestDatabase &database, std::optional<SSHConfig> tunnel = {})
        : m_relay(tunnel ? tunnel->port : database.connection.port),
          m_connection(database.connection),
          m_secrets { .password = database.password, .ssh = SSHServer::password }
    {
        (tunnel ? tunnel->port : m_connection.port) = m_relay.port();
        m_connection.sshConfig = tunnel;
        manager.setHostKeyPrompt([](const HostKeyQuestion &, std::stop_token) {
            return QtFuture::makeReadyFuture(HostKeyAnswer::connectOnce);
        });
        connect();
    }

    void connect()
    {
        m_relay.answerAgain();
        wait(manager.connect(m_connection, { m_secrets }));
        // Behind this one the server has told which session it is.
        wait(manager.activeEngineAs<SQLDatabaseEngine>()->executeOwnQuery("SELECT 1"));
    }
    void fallSilent() const { m_relay.fallSilent(); }
    void goOn() const { m_relay.goOn(); }
    QFuture<QueryResult> request(const QString &sql, const std::stop_token &stop = {}) const
    {
        const auto engine = manager.activeEngineAs<SQLDatabaseEngine>();
        return engine->work().requestForUser([&] { return engine->execute(sql, stop); },
                                             sql == "BEGIN" ? RequestOwner::userInTurn : RequestOwner::user);
    }
    QueryResult run(const QString &sql) const { return wait(request(sql)); }

    ConnectionManager manager;

private:
    CuttingRelay m_relay;
    Connection m_connection;
    ConnectionSecrets m_secrets;
};

}

TEST(DeadLine, IsNoticedWhetherOrNotAQueryWaitsForItAndAStopEndsTheWait)
{
    SKIP_WITHOUT_SILENCE();
    const TestDatabase database = PostgreSQLServer::createDatabase();
    FarSession direct(database), mysql(MariaDBServer::createDatabase()),
        tunnelled(database, SSHServer::shared().passwordLogin()), idle(database);
    idle.fallSilent();
    const auto port = tunnelled.manager.tunnels().hold(tunnelled.manager.activeConnection()->id);
    std::stop_source stop;
    std::vector<QFuture<QueryResult>> queries;
    for (FarSession *session : { &direct, &mysql, &tunnelled }) {
        session->fallSilent();
        queries.push_back(session->request("SELECT 1", stop.get_token()));
    }
    for (FarSession *session : { &direct, &mysql, &tunnelled, &idle }) {
        EXPECT_TRUE(eventually([&] { return session->manager.isSessionOutOfReach(); }, 30'000));
        EXPECT_FALSE(session->manager.isSessionLost()) << "it may come back";
    }

    stop.request_stop();
    const QDeadlineTimer seconds(3000);
    for (const auto &query : queries)
        EXPECT_THAT(failureOf([&] { wait(query); }).toStdString(), testing::HasSubstr("did not confirm the stop"));
    EXPECT_FALSE(seconds.hasExpired());
    for (FarSession *session : { &direct, &mysql, &tunnelled }) {
        session->connect();
        EXPECT_EQ(session->run("SELECT 1").rowCount, 1);
        EXPECT_FALSE(session->manager.isSessionOutOfReach());
    }
    EXPECT_TRUE(eventually([port] { return !failureOf([port] { LoopbackClient { *port }; }).isEmpty(); }))
        << "a client in a terminal would wait for it";
}

TEST(DeadLine, ThatComesBackStillHasTheTransactionThoughAPageWasGivenUpMeanwhile)
{
    SKIP_WITHOUT_SILENCE();
    FarSession postgreSQL(PostgreSQLServer::createDatabase()), mySQL(MariaDBServer::createDatabase());
    std::stop_source next;
    std::vector<QFuture<QueryResult>> pages;
    for (const FarSession *session : { &postgreSQL, &mySQL }) {
        session->run("CREATE TABLE t (id int)");
        session->run("BEGIN");
        session->run("INSERT INTO t VALUES (1)");
        session->fallSilent();
        const auto engine = session->manager.activeEngineAs<SQLDatabaseEngine>();
        pages.push_back(engine->work().requestForUser(
            [&] { return engine->executePage({ "SELECT * FROM t" }, next.get_token()).page; }, RequestOwner::view));
    }
    for (const FarSession *session : { &postgreSQL, &mySQL })
        ASSERT_TRUE(eventually([&] { return session->manager.activeEngine()->isServerSilent(); }));
    next.request_stop();
    for (const auto &page : pages)
        EXPECT_FALSE(eventually([&] { return page.isFinished(); }, 1000));
    for (const FarSession *session : { &postgreSQL, &mySQL }) {
        session->goOn();
        session->run("COMMIT");
        EXPECT_EQ(session->run("SELECT * FROM t").rowCount, 1);
    }
}

TEST(DeadLine, LocksOfTheSessionThatWasLeftThereDoNotHoldUpTheNext)
{
    SKIP_WITHOUT_SILENCE();
    const std::tuple<TestDatabase, const char *, const char *, const char *> cases[] {
        { PostgreSQLServer::createDatabase(), "SET timezone = 'Asia/Tokyo'", "SELECT pg_sleep(60)",
          "pg_stat_activity WHERE state = 'active' AND query" },
        { MariaDBServer::createDatabase(), "SET NAMES latin1", "SELECT sleep(60)",
          "information_schema.processlist WHERE info" },
    };
    for (const auto &[database, choice, sleep, processes] : cases) {
        SCOPED_TRACE(sleep);
        FarSession session(database), other(database);
        const QSignalSpy leftBehind(&session.manager, &ConnectionManager::sessionLeftBehind);
        session.run("CREATE TABLE accounts AS SELECT 10 AS balance");
        session.run(choice); // which the next session has from its beginning
        const auto connectAgain = [&] {
            session.fallSilent();
            ASSERT_TRUE(eventually([&] { return session.manager.isSessionOutOfReach(); }));
            session.connect();
        };
        session.run("BEGIN");
        session.run("UPDATE accounts SET balance = 5");
        connectAgain();
        session.run("UPDATE accounts SET balance = balance + 1");
        EXPECT_EQ(session.run("SELECT balance FROM accounts").value(0, 0).description(), "11");
        EXPECT_TRUE(leftBehind.isEmpty());

        session.run("BEGIN");
        session.request(sleep);
        const QString count = QString("SELECT count(*) FROM %1 = '%2'").arg(processes, sleep);
        ASSERT_TRUE(eventually([&] { return other.run(count).value(0, 0).description() == "1"; }));
        connectAgain();
        EXPECT_EQ(leftBehind.size(), 1) << "what still works on a statement is not ended";
    }
}

TEST(DeadLine, ASessionThatTheUsersRoleMayNotEndIsSaidToGoOn)
{
    SKIP_WITHOUT_SILENCE();
    FarSession session(PostgreSQLServer::createDatabase());
    const QSignalSpy leftBehind(&session.manager, &ConnectionManager::sessionLeftBehind);
    for (const char *sql : { "CREATE ROLE far_clerk", "SET ROLE far_clerk", "BEGIN" })
        session.run(sql);
    session.fallSilent();
    ASSERT_TRUE(eventually([&] { return session.manager.isSessionOutOfReach(); }));
    session.connect();
    EXPECT_EQ(leftBehind.size(), 1);
    session.run("RESET ROLE");
    session.run("DROP ROLE far_clerk");
}

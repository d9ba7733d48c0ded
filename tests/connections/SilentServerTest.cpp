// Servers that stop answering at any point of a connect.

#include "connections/ConnectionManager.h"
#include "model/engine/SessionWork.h"
#include "model/engine/UserRun.h"
#include "support/MariaDBServer.h"
#include "support/MongoServer.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <QTcpServer>
#include <QTcpSocket>
#include <sys/stat.h>

namespace {

/// Leads to a server, and keeps from each client what comes after so many of its answers.
class SilencingRelay {
public:
    SilencingRelay(qint64 target, int answers)
    {
        m_server.listen(QHostAddress::LocalHost);
        QObject::connect(&m_server, &QTcpServer::newConnection, &m_server, [=, this] {
            QTcpSocket *client = m_server.nextPendingConnection();
            auto *server = new QTcpSocket(client);
            const int number = ++m_clientCount;
            server->connectToHost(QHostAddress::LocalHost, quint16(target));
            QObject::connect(client, &QTcpSocket::readyRead, server, [=, this] {
                const QByteArray request = client->readAll();
                if (number > m_forgottenClientCount)
                    server->write(request);
            });
            QObject::connect(server, &QTcpSocket::readyRead, client, [=, this, left = answers]() mutable {
                const QByteArray answer = server->readAll();
                if (number > m_silencedClientCount && left-- > 0)
                    client->write(answer);
                else
                    m_isSilent = true;
            });
            QObject::connect(server, &QTcpSocket::disconnected, client, [=, this] {
                if (number > m_silencedClientCount)
                    client->disconnectFromHost();
            });
        });
    }

    quint16 port() const { return m_server.serverPort(); }
    bool isSilent() const { return m_isSilent; }
    /// Those who come later are served.
    void silenceAllClients()
    {
        m_silencedClientCount = m_clientCount;
        m_isSilent = false;
    }
    /// What they send is acknowledged, and gets no further.
    void forgetAllClients()
    {
        silenceAllClients();
        m_forgottenClientCount = m_clientCount;
    }

private:
    QTcpServer m_server;
    int m_clientCount = 0;
    int m_silencedClientCount = 0;
    int m_forgottenClientCount = 0;
    bool m_isSilent = false;
};

TEST(SilentServer, AStopEndsTheConnectWhereverItHasCome)
{
    const MongoServer mongo;
    qputenv("SSL_CERT_FILE", Certificates::authority().toUtf8());
    TestDatabase encrypted = MariaDBServer::createDatabaseWithTLS(Certificates::Kind::good);
    encrypted.connection.sslMode = SSLMode::require;
    for (const TestDatabase &database :
         { PostgreSQLServer::createDatabase(), MariaDBServer::createDatabase(), encrypted, mongo.database() }) {
        for (int answers = 0;; ++answers) {
            SCOPED_TRACE(displayName(database.connection.type).toStdString() + std::to_string(answers));
            const SilencingRelay relay(database.connection.port, answers);
            Connection connection = database.connection;
            connection.port = relay.port();
            ConnectionManager manager;
            std::stop_source stop;
            auto attempt = manager.connect(connection, { { database.password }, stop.get_token() });
            ASSERT_TRUE(eventually([&] { return relay.isSilent() || !manager.isConnecting(); }));
            stop.request_stop();
            const QDeadlineTimer seconds(3000);
            const QString failure = failureOf([&] { wait(std::move(attempt)); });
            EXPECT_FALSE(seconds.hasExpired());
            if (failure.isEmpty()) {
                EXPECT_GT(answers, 2);
                break;
            }
            EXPECT_THAT(failure.toStdString(), testing::HasSubstr("cancelled"));
        }
    }
}

TEST(SilentServer, DoesNotKeepTheUserFromLeavingItNorWhatWaitsForIt)
{
    for (const TestDatabase &database : { PostgreSQLServer::createDatabase(), MariaDBServer::createDatabase() }) {
        SilencingRelay relay(database.connection.port, INT_MAX);
        Connection connection = database.connection;
        connection.port = relay.port();
        ConnectionManager manager;
        const auto logIn = [&] { wait(manager.connect(connection, { { database.password } })); };
        for (const bool isForAnother : { true, false }) {
            SCOPED_TRACE(displayName(connection.type).toStdString() + (isForAnother ? ", another" : ""));
            logIn();
            // The server goes on taking requests to cancel, but what it says on this connection is lost.
            relay.silenceAllClients();
            const auto running = manager.activeEngineAs<SQLDatabaseEngine>()->execute("SELECT 1");
            ASSERT_TRUE(eventually([&] { return relay.isSilent(); }));
            const QDeadlineTimer seconds(10'000);
            if (isForAnother)
                logIn();
            else
                wait(manager.disconnect());
            EXPECT_NE(failureOf([&] { wait(running); }), "");
            EXPECT_FALSE(seconds.hasExpired());
            EXPECT_EQ(manager.activeEngineAs<SQLDatabaseEngine>() != nullptr, isForAnother);
        }
    }
}

TEST(SilentServer, ThatIgnoresAStopCanBeLeftWithWhatItHolds)
{
    for (const TestDatabase &database : { PostgreSQLServer::createDatabase(), MariaDBServer::createDatabase() }) {
        SCOPED_TRACE(displayName(database.connection.type).toStdString());
        SilencingRelay relay(database.connection.port, INT_MAX);
        Connection connection = database.connection;
        connection.port = relay.port();
        ConnectionManager manager;
        const auto logIn = [&] { wait(manager.connect(connection, { { database.password } })); };
        const auto start = [&](const QString &sql, const std::stop_token &stop = {}) {
            const auto engine = manager.activeEngineAs<SQLDatabaseEngine>();
            return engine->work().requestForUser([&] { return engine->execute(sql, stop); }, RequestOwner::userInTurn);
        };
        logIn();
        wait(start("CREATE TABLE accounts AS SELECT 10 AS balance"));
        wait(start("BEGIN"));
        wait(start("UPDATE accounts SET balance = 5"));
        // Its machine acknowledges all that it is sent.
        relay.silenceAllClients();
        std::stop_source stop;
        const auto running = start("SELECT 1", stop.get_token());
        ASSERT_TRUE(eventually([&] { return relay.isSilent(); }));
        EXPECT_FALSE(manager.isSessionOutOfReach()) << "a query may take its time";
        stop.request_stop();
        ASSERT_TRUE(eventually([&] { return manager.isSessionOutOfReach(); }));
        EXPECT_FALSE(manager.isSessionLost());

        logIn();
        EXPECT_FALSE(manager.isSessionOutOfReach());
        wait(start("UPDATE accounts SET balance = balance + 1"));
        EXPECT_EQ(wait(start("SELECT balance FROM accounts")).value(0, 0).description(), "11");
        EXPECT_NE(failureOf([&] { wait(running); }), "");
    }
}

TEST(SilentServer, IsNoneThatStillUndoesWhatWasStopped)
{
    if (MariaDBServer::isMySQL())
        GTEST_SKIP() << "MySQL reads files in a folder of its own only.";
    const TestDatabase database = MariaDBServer::createDatabase();
    ConnectionManager manager;
    wait(manager.connect(database.connection, { { database.password } }));
    // Like an undoing, the opening of a pipe without a writer heeds no stop.
    const QString pipe = TestRun::makeFolder() + "/pipe";
    ASSERT_EQ(mkfifo(pipe.toUtf8(), 0666), 0);
    ASSERT_EQ(chmod(pipe.toUtf8(), 0666), 0);
    UserRun place;
    const auto start = [&pipe](SQLDatabaseEngine &engine, std::stop_token stop) {
        return engine.execute("SELECT LOAD_FILE('" + pipe + "')", stop);
    };
    auto running = place.run(manager.activeEngineAs<SQLDatabaseEngine>(), {}, start);
    const QString opening
        = "SELECT count(*) FROM information_schema.processlist WHERE info LIKE '%/pipe%' AND id <> connection_id()";
    ASSERT_TRUE(eventually([&] { return MariaDBServer::query(database, opening) == "1"; }));
    place.stop();
    ASSERT_TRUE(eventually([&] { return place.delay().contains("still undoing"); }));
    EXPECT_FALSE(eventually([&] { return manager.isSessionOutOfReach(); }, 4000))
        << "a reconnect would give up a sound session";
    QFile writer(pipe);
    EXPECT_TRUE(writer.open(QIODevice::WriteOnly));
    writer.close();
    EXPECT_NE(wait(std::move(running)).end, RunEnd::unknown);
}

/// A session on PostgreSQL, behind such a relay.
struct RelayedSession {
    void logIn()
    {
        Connection connection = database.connection;
        connection.port = relay.port();
        wait(manager.connect(connection, { { database.password } }));
        // Behind this one the server has told which session it is.
        wait(engine()->executeOwnQuery("SELECT 1"));
    }
    std::shared_ptr<SQLDatabaseEngine> engine() const { return manager.activeEngineAs<SQLDatabaseEngine>(); }
    template <typename Request> auto request(Request request) const { return engine()->work().requestForUser(request); }

    const TestDatabase database = PostgreSQLServer::createDatabase();
    SilencingRelay relay { database.connection.port, INT_MAX };
    ConnectionManager manager;
};

TEST(SilentServer, ASaveThatIsCutBeforeItsCommitDoesNotHoldUpTheNextSession)
{
    RelayedSession session;
    session.logIn();
    wait(session.engine()->execute("CREATE TABLE accounts AS SELECT 10 AS balance"));
    const auto save = [&session](const std::stop_token &stop = {}) {
        return session.request([&] {
            return session.engine()->executeTransaction({ { "UPDATE accounts SET balance = balance + 1", 1 } }, stop);
        });
    };
    session.relay.silenceAllClients();
    std::stop_source stop;
    const auto cut = save(stop.get_token());
    ASSERT_TRUE(eventually([&] { return session.relay.isSilent(); })) << "the row is changed, and locked";
    session.relay.forgetAllClients();
    stop.request_stop();
    ASSERT_TRUE(eventually([&] { return session.manager.isSessionOutOfReach(); }));

    session.logIn();
    wait(save());
    EXPECT_EQ(wait(session.engine()->execute("SELECT balance FROM accounts")).value(0, 0).description(), "11");
    EXPECT_NE(failureOf([&] { wait(cut); }), "");
}

TEST(SilentServer, IsNoticedWhenTheUserHasWaitedInVainForWhatTheProgramReads)
{
    RelayedSession session;
    session.logIn();
    session.relay.silenceAllClients();
    launch(session.manager.readSchema());
    ASSERT_TRUE(eventually([&] { return session.relay.isSilent(); }));
    std::stop_source stop;
    const auto waiting = session.request([&] { return session.engine()->execute("SELECT 1", stop.get_token()); });
    stop.request_stop();
    EXPECT_EQ(failureOf([&] { wait(waiting); }), "Query was cancelled");
    EXPECT_TRUE(eventually([&] { return session.manager.isSessionOutOfReach(); }, 30'000));

    session.logIn();
    EXPECT_FALSE(session.manager.isSessionOutOfReach());
}

TEST(SilentServer, LocksThatAreLeftThereInSilenceDoNotHoldUpTheNextSession)
{
    for (const TestDatabase &database : { PostgreSQLServer::createDatabase(), MariaDBServer::createDatabase() }) {
        SilencingRelay relay(database.connection.port, INT_MAX);
        const TestDatabase other = PostgreSQLServer::createDatabase();
        Connection connection = database.connection;
        connection.port = relay.port();
        ConnectionManager manager;
        const auto logIn = [&] { wait(manager.connect(connection, { { database.password } })); };
        const auto run = [&](const QString &sql) {
            const auto engine = manager.activeEngineAs<SQLDatabaseEngine>();
            return wait(engine->work().requestForUser([&] { return engine->execute(sql); }, RequestOwner::userInTurn));
        };
        logIn();
        run("CREATE TABLE accounts AS SELECT 10 AS balance");
        const std::pair<const char *, std::function<void()>> ways[] {
            { "chosen anew", [] {} },
            { "another in between", [&] { wait(manager.connect(other.connection, { { other.password } })); } },
            { "disconnected", [&] { wait(manager.disconnect()); } },
        };
        for (const auto &[way, leave] : ways) {
            SCOPED_TRACE(displayName(connection.type).toStdString() + ", " + way);
            run("UPDATE accounts SET balance = 10");
            run("BEGIN");
            run("UPDATE accounts SET balance = 5");
            // Its machine acknowledges all that it is sent, so nothing tells of it.
            relay.forgetAllClients();
            leave();
            logIn();
            run("UPDATE accounts SET balance = balance + 1");
            EXPECT_EQ(run("SELECT balance FROM accounts").value(0, 0).description(), "11");
        }
    }
}

}

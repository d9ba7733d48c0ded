/*
 * Logs MySQLEngine in against real servers, against relays that count or redirect connections, and
 * against a listener that plays back raw packets, and compares each outcome with an expected text.
 * Many tests go through outcomeOf, which turns a login into one string, so that a table can hold
 * successes and failures side by side. The local servers work through Qt signal handlers that
 * capture the test's variables by reference, so each handler must be gone before its variables
 * are. Settings such as the connection timeout are set before the engine connects, since they
 * decide what the attempt does.
 */
#include "engines/sql/mysql/MySQLEngine.h"
#include "model/UserSettings.h"
#include "support/CuttingRelay.h"
#include "support/MariaDBServer.h"
#include "support/Testing.h"

#include <QCryptographicHash>
#include <QtEndian>

using testing::HasSubstr;
using namespace Qt::StringLiterals;
using enum SSLMode;

namespace {

/// Leads to this machine, but is not taken for its address.
const QString elsewhere = "0.0.0.0";

/// "encrypted", "plain", or why there is no session.
std::string outcomeOf(TestDatabase database, SSLMode mode, const std::optional<QString> &certificateHost = {})
{
    // The database is taken by value, so the mode set here does not reach the caller, who runs the
    // same database through several modes.
    database.connection.sslMode = mode;
    const auto engine = std::make_shared<MySQLEngine>(database.connection, database.password, certificateHost);
    try {
        wait(engine->connect());
        const QString cipher = "SHOW STATUS LIKE 'Ssl_cipher'";
        // SHOW STATUS answers with a row of name and value, so the cipher is in column 1. On a
        // session without TLS it is empty, which is what tells "plain" from "encrypted" below.
        const DatabaseValue used = wait(engine->execute(cipher)).value(0, 1);
        // Reading goes through another method of the engine, so it is asked too: a session that is
        // encrypted for execute must be just as encrypted for executeReadOnly.
        EXPECT_EQ(wait(engine->executeReadOnly(cipher)).value(0, 1), used);
        return used.description().isEmpty() ? "plain" : "encrypted";
    } catch (const DatabaseError &error) {
        // A login that fails must fail as a connection. Another kind of error is recorded as a
        // test failure here, while its detail still goes back to the caller.
        EXPECT_EQ(error.kind(), DatabaseError::Kind::connectionFailed);
        return error.detail().toStdString();
    }
}

/// For how long a SLEEP has been running in this database.
int secondsAsleep(const TestDatabase &database)
{
    // TIME is in whole seconds, so a sleep that has just begun still counts as 0 and callers have
    // to poll. The condition on STATE keeps this query's own session out of the answer.
    const QString query
        = "SELECT TIME FROM information_schema.PROCESSLIST WHERE DB = database() AND STATE = 'User sleep'";
    return MariaDBServer::query(database, query).toInt();
}

// Makes the test authority the one that server certificates are checked against, by the
// environment variable that OpenSSL reads for its default file. The variable belongs to the whole
// process, so it is removed after each test and does not leak into tests outside this fixture.
class MySQLTLS : public testing::Test {
protected:
    void SetUp() override { qputenv("SSL_CERT_FILE", Certificates::authority().toUtf8()); }
    void TearDown() override { qunsetenv("SSL_CERT_FILE"); }
};

TEST_F(MySQLTLS, EveryModeDoesWhatItSays)
{
    using enum Certificates::Kind;
    const char *const notOffered = "The server does not offer TLS, which this connection requires.";
    const char *const refused = "certificate was refused";
    // Each row holds one outcome per mode. With the untrusted certificate, prefer does not fall
    // back to a plain session but fails and names "disable" as the way to connect. With the wrong
    // name, verify-ca still connects and the name matters to verify-full alone.
    const std::pair<TestDatabase, std::array<const char *, 5>> cases[] {
        // disable, prefer, require, verify-ca, verify-full
        { MariaDBServer::createDatabaseWithTLS(good), { "plain", "encrypted", "encrypted", "encrypted", "encrypted" } },
        { MariaDBServer::createDatabaseWithTLS(wrongName),
          { "plain", "encrypted", "encrypted", "encrypted", "mismatch" } },
        { MariaDBServer::createDatabaseWithTLS(untrusted),
          { "plain", "\"disable\" connects", refused, refused, refused } },
        { MariaDBServer::createDatabase(), { "plain", "plain", notOffered, notOffered, notOffered } },
    };
    for (const auto &[database, outcomes] : cases) {
        // The mode's numeric value is the index into the row, so the columns have to keep the
        // order of SSLMode. For example verifyFull is 4 and picks "mismatch" for the server with
        // the wrong name.
        for (const SSLMode mode : { disable, prefer, require, verifyCa, verifyFull })
            EXPECT_THAT(outcomeOf(database, mode), HasSubstr(outcomes.at(size_t(mode)))) << rawValue(mode);
    }

    // Through a tunnel, the saved host counts and not the address that is dialled.
    const TestDatabase &behindTunnel = cases[0].first;
    // The dialled address is the same in these calls. What changes is the name that the
    // certificate is compared with: "database.test" fits the good certificate and "elsewhere.test"
    // does not.
    EXPECT_EQ(outcomeOf(behindTunnel, verifyFull, "database.test"), "encrypted");
    EXPECT_THAT(outcomeOf(behindTunnel, verifyFull, "elsewhere.test"), HasSubstr("mismatch"));
    EXPECT_THAT(outcomeOf(behindTunnel, verifyFull, ""), HasSubstr("host name"));
}

TEST_F(MySQLTLS, RefusesAnImpostorWhoTakesOverAfterTheCertificateWasChecked)
{
    const TestDatabase genuine = MariaDBServer::createDatabaseWithTLS(Certificates::Kind::good);
    // Each impostor is a copy, because its port is replaced by the relay's below while its user,
    // password and database stay its own.
    for (TestDatabase impostor :
         { MariaDBServer::createDatabase(), MariaDBServer::createDatabaseWithTLS(Certificates::Kind::untrusted) }) {
        // The impostor's real port has to be read here, before the relay's port overwrites it. The
        // list is a queue whose last entry stays: the first connection takes the genuine port, and
        // later ones find one entry left and go to the impostor.
        QList ports { genuine.connection.port, impostor.connection.port };
        QTcpServer relay;
        ASSERT_TRUE(relay.listen(QHostAddress::LocalHost));
        QObject::connect(&relay, &QTcpServer::newConnection, [&] {
            QTcpSocket *client = relay.nextPendingConnection();
            // The socket to the server is a child of the client's, so the pair is destroyed
            // together.
            auto *server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, quint16(ports.size() > 1 ? ports.takeFirst() : ports[0]));
            QObject::connect(client, &QTcpSocket::readyRead, [=] { server->write(client->readAll()); });
            QObject::connect(server, &QTcpSocket::readyRead, [=] { client->write(server->readAll()); });
        });
        impostor.connection.port = relay.serverPort();
        EXPECT_THAT(outcomeOf(impostor, require), testing::ContainsRegex("SSL|TLS"));
        // Shows that the genuine server had its turn. Without any connection both ports would
        // still be listed, and the failure above would say nothing about a change of servers.
        EXPECT_EQ(ports.size(), 1);
    }
}

TEST_F(MySQLTLS, ACertificateIsCheckedOnceAndAnotherOneAnew)
{
    using enum Certificates::Kind;
    TestDatabase database = MariaDBServer::createDatabaseWithTLS(good);
    // The other server gets a database of the same name, because the engine goes on asking for the
    // one it was made with. That leaves the certificate as the difference that the engine meets
    // behind the relay.
    const auto portOfOther = [&](Certificates::Kind certificate) {
        TestDatabase other = MariaDBServer::createDatabaseWithTLS(certificate);
        MariaDBServer::query(other, "CREATE DATABASE " + database.connection.database);
        return other.connection.port;
    };
    int connections = 0;
    CuttingRelay relay(database.connection.port);
    relay.onConnection = [&] { ++connections; };
    database.connection.port = relay.port();
    database.connection.sslMode = verifyCa;
    const auto engine = std::make_shared<MySQLEngine>(database.connection, database.password);
    // Disconnects first, so that the reading has to connect anew, and sets the counter to zero so
    // that it covers this one reading.
    const auto connectionsOfReading = [&] {
        connections = 0;
        wait(engine->disconnect());
        wait(engine->executeReadOnly("SELECT 1"));
        return connections;
    };
    // An unknown certificate costs two connections, one to check it and one for the session. The
    // second reading needs just the session, so 2 becomes 1.
    EXPECT_EQ(connectionsOfReading(), 2);
    EXPECT_EQ(connectionsOfReading(), 1);

    relay.leadTo(portOfOther(wrongName));
    // A changed certificate costs one connection more than an unknown one, 3 instead of 2, and is
    // then known in its turn. The wrong name does no harm here, as verifyCa does not compare
    // names.
    EXPECT_EQ(connectionsOfReading(), 3);
    EXPECT_EQ(connectionsOfReading(), 1);

    relay.leadTo(portOfOther(untrusted));
    // That the engine has connected through this same port before does not help a certificate that
    // the authority has not signed.
    EXPECT_THAT(failureOf([&] { connectionsOfReading(); }).toStdString(), HasSubstr("certificate was refused"));
}

TEST_F(MySQLTLS, AStatementMayOutlastTheLimitForConnectingAndCanBeStopped)
{
    TestDatabase database = MariaDBServer::createDatabaseWithTLS(Certificates::Kind::good);
    database.connection.sslMode = verifyFull;
    const auto engine = std::make_shared<MySQLEngine>(database.connection, database.password, "database.test");
    settings().setValue(UserSettings::connectionTimeoutSeconds, 1);
    // One second may be too short on a busy machine, so the login is repeated until one attempt
    // fits into the limit.
    ASSERT_TRUE(eventually([&] { return failureOf([&] { wait(engine->connect()); }).isEmpty(); }));
    // The session is open by now, made under the limit of one second. The wider limit is for
    // connections that are opened from here on, such as one that stops a statement.
    settings().setValue(UserSettings::connectionTimeoutSeconds, 60);

    std::stop_source source;
    const auto endless = engine->execute("SELECT SLEEP(600)", source.get_token());
    // Two seconds are more than the one that was allowed for connecting. Were that limit still
    // applied to waiting for an answer, the statement would have ended by now.
    ASSERT_TRUE(eventually([&] { return secondsAsleep(database) >= 2; }));
    EXPECT_FALSE(endless.isFinished());
    source.request_stop();
    EXPECT_EQ(failureOf([&] { wait(endless); }), "Query was cancelled");
    // Stopping ends the statement and not the engine's use: the next statement has to work without
    // a call to connect.
    EXPECT_EQ(wait(engine->execute("SELECT 1")).rowCount, 1);

    // The server closes the session that asks for this. How this statement itself fails does not
    // matter, so its message is dropped; the next one has to report the loss.
    failureOf([&] { wait(engine->execute("KILL CONNECTION_ID()")); });
    EXPECT_THAT(failureOf([&] { wait(engine->execute("SELECT 1")); }).toStdString(),
                HasSubstr("The connection is lost"));
}

/// Counts the packets that the client has sent since the server's last word, and hangs up at a second one.
class ProxyThatWantsOneAtATime {
public:
    explicit ProxyThatWantsOneAtATime(qint64 port)
    {
        m_listener.listen(QHostAddress::LocalHost);
        QObject::connect(&m_listener, &QTcpServer::newConnection, [this, port] {
            QTcpSocket *client = m_listener.nextPendingConnection();
            auto *server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, quint16(port));
            // One flag per client, shared by the two handlers below. It lives on the heap because
            // both run long after this scope has ended.
            const auto isWaiting = std::make_shared<bool>(false);
            QObject::connect(client, &QTcpSocket::readyRead, [=, this] {
                const QByteArray sent = client->readAll();
                // A MySQL packet starts with three bytes of length, lowest first, and one byte of
                // sequence number. The mask drops the latter: 09 00 00 01 is read as 0x01000009,
                // becomes 9, and the packet takes 4 + 9 = 13 bytes.
                const qsizetype sizeOfFirst = 4 + (qFromLittleEndian<quint32>(sent.data()) & 0xFF'FFFF);
                // A client that leaves sends a command of one byte and expects no reply, so this
                // packet does not count as a statement sent ahead.
                const bool isGoodbye = sent.size() == 5 && sent[4] == 1;
                // Two packets can arrive in two reads or in one. The exchange finds the first kind
                // and also marks the client as waiting, so it has to be evaluated for each packet
                // that is not a goodbye; the size finds the second kind.
                if (!isGoodbye && (std::exchange(*isWaiting, true) || sent.size() > sizeOfFirst)) {
                    ++cuts;
                    return client->abort();
                }
                server->write(sent);
            });
            QObject::connect(server, &QTcpSocket::readyRead, [=] {
                *isWaiting = false;
                client->write(server->readAll());
            });
        });
    }

    quint16 port() const { return m_listener.serverPort(); }

    int cuts = 0;

private:
    QTcpServer m_listener;
};

TEST(MySQLLogin, AProxyThatTakesNoStatementAheadGetsThemOneByOne)
{
    TestDatabase database
        = MariaDBServer::createDatabase("CREATE TABLE t (id int PRIMARY KEY); INSERT INTO t VALUES (1), (2)");
    ProxyThatWantsOneAtATime proxy(database.connection.port);
    database.connection.port = proxy.port();
    database.connection.sslMode = disable;
    const auto engine = std::make_shared<MySQLEngine>(database.connection, database.password);
    wait(engine->connect());
    // The first attempt sends something ahead and is cut off. That connect succeeds all the same
    // shows that the engine tries again, this time one packet at a time.
    EXPECT_EQ(proxy.cuts, 1);

    EXPECT_EQ(wait(engine->fetchSchema()).tables().size(), 1);
    wait(engine->explain("SELECT * FROM t", false));
    // The second member of each statement is the number of rows it must change. Afterwards row 1
    // has become 3 and row 2 is gone, so the readings below find 3.
    wait(
        engine->executeTransaction({ { "UPDATE t SET id = 3 WHERE id = 1", 1 }, { "DELETE FROM t WHERE id = 2", 1 } }));
    for (int round = 0; round < 2; ++round)
        EXPECT_EQ(wait(engine->executeReadOnly("SELECT id FROM t")).value(0, 0), DatabaseValue::integer(3));
    // Still the one cut from the login: schema, plan, transaction and readings keep to single
    // packets without having to learn it again.
    EXPECT_EQ(proxy.cuts, 1);
}

TEST(MySQLLogin, StopGivesUpTheConnectionWhenNoSecondOneCanBeOpened)
{
    TestDatabase database = MariaDBServer::createDatabase();
    Connection limited = database.connection;
    limited.user = limited.database;
    // The user is named after the database, so one argument fills each %1. The limit of one
    // connection is used up by the engine's own session, which leaves none for ending the
    // statement from a second one.
    MariaDBServer::query(
        database, QString("CREATE USER %1 WITH MAX_USER_CONNECTIONS 1; GRANT ALL ON %1.* TO %1").arg(limited.user));
    const auto engine = std::make_shared<MySQLEngine>(limited, std::nullopt);
    wait(engine->connect());

    std::stop_source source;
    const auto endless
        = requestFor(RequestOwner::user, [&] { return engine->execute("SELECT SLEEP(600)", source.get_token()); });
    // Asked as the database's first user, since the limited one has no connection to spare.
    ASSERT_TRUE(eventually([&] { return secondsAsleep(database) > 0; }));
    source.request_stop();
    // Without a second connection nobody can tell whether the statement has ended on the server,
    // so the message must not claim that it was cancelled.
    EXPECT_EQ(failureOf([&] { wait(endless); }), DatabaseError::cancelUnconfirmed(true).message());
}

TEST(MySQLLogin, TakesLocalhostForTCPAndReportsARefusalWithItsState)
{
    TestDatabase database = MariaDBServer::createDatabase();
    // MySQL client libraries take this name for a Unix socket and ignore the port. The test server
    // is found by its port, so the login works only over TCP.
    database.connection.host = "localhost";
    EXPECT_EQ(outcomeOf(database, disable), "plain");
    try {
        wait(std::make_shared<MySQLEngine>(database.connection, "wrong")->connect());
        ADD_FAILURE();
    } catch (const DatabaseError &error) {
        EXPECT_THAT(error.what(), HasSubstr("Connection failed: MySQL: Access denied"));
        EXPECT_EQ(error.sqlState(), "28000");
    }

    // MySQL draws a way to log in for each name that it does not know.
    for (int attempt = 0; attempt < 20; ++attempt) {
        // The way is drawn from the name, so one name would meet the same way each time. Twenty
        // different names, mistyped0 to mistyped19, make it likely that several ways are met.
        database.connection.user = "mistyped" + QString::number(attempt);
        EXPECT_THAT(outcomeOf(database, disable), HasSubstr("Access denied"));
    }

    // With no server behind the port, prefer must report the failed connection just as disable
    // does, and not a lack of TLS.
    database.connection.port = TestRun::freePort();
    for (const SSLMode mode : { disable, prefer })
        EXPECT_THAT(outcomeOf(database, mode), HasSubstr("connect to"));
}

TEST(MySQLLogin, OnAnOpenLineOnlyMethodsThatKeepThePasswordAreUsed)
{
    TestDatabase database = MariaDBServer::createDatabase();
    database.connection.host = elsewhere;
    // Whoever chose disable has accepted an open line, so the login goes through. With prefer the
    // same line is a reason to refuse where the method could reveal the password.
    EXPECT_EQ(outcomeOf(database, disable), "plain");
    EXPECT_THAT(outcomeOf(database, prefer), HasSubstr(MariaDBServer::isMySQL() ? "SSH tunnel" : "plain"));
    if (MariaDBServer::isMySQL())
        return;
    const QString user = database.connection.database;
    MariaDBServer::query(database, "INSTALL SONAME 'auth_ed25519'");
    MariaDBServer::query(database,
                         QString("CREATE USER %1 IDENTIFIED VIA ed25519 USING PASSWORD('secret');"
                                 "GRANT ALL ON %1.* TO %1")
                             .arg(user));
    database.connection.user = user;
    // In an ed25519 login the client signs the server's challenge and the password stays at home,
    // so prefer accepts it on an open line.
    EXPECT_EQ(outcomeOf(database, prefer), "plain");
}

/// Listens, and says only what a test makes it say.
class MySQLStranger : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
        // The port is known once the server listens, so it cannot be part of the initializer of
        // database.
        database.connection.port = server.serverPort();
    }

    static QByteArray packet(char place, const QByteArray &payload)
    {
        // Frames a payload as the protocol does: three bytes of length, the sequence number, the
        // content. Only the lowest length byte is filled, so a payload must stay below 256 bytes.
        // For example packet(1, "\1") gives 01 00 00 01 01.
        return char(payload.size()) + "\0\0"_ba + place + payload;
    }

    /// Its salt is "salt" five times.
    static QByteArray greeting(const QByteArray &plugin)
    {
        // The salt is sent in two pieces, 8 bytes before the flags and 12 after them, which makes
        // the 20 bytes of "salt" five times. The plugin named last is the login method that the
        // server proposes.
        return packet(0,
                      "\n8.0.0\0\1\0\0\0saltsalt\0\xff\xf7\x2d\2\0\x0f\0\x15"_ba + QByteArray(10, '\0')
                          + "saltsaltsalt\0"_ba + plugin + '\0');
    }

    QTcpServer server;
    TestDatabase database { { .type = DatabaseType::mysql, .host = "127.0.0.1", .user = "tester" }, "the password" };
};

TEST_F(MySQLStranger, WhoIsSilentIsGivenUpInTheTimeSet)
{
    // The listener accepts but sends no greeting, so nothing except this limit can end the
    // attempt. One second keeps the test short.
    settings().setValue(UserSettings::connectionTimeoutSeconds, 1);
    for (const SSLMode mode : { disable, prefer })
        EXPECT_EQ(outcomeOf(database, mode), "The connection attempt timed out.");
}

TEST_F(MySQLStranger, WhoIsSilentCanBeStopped)
{
    // Far longer than the test waits, so that an attempt which ends has been ended by the stop and
    // not by the limit.
    settings().setValue(UserSettings::connectionTimeoutSeconds, 600);
    for (const SSLMode mode : { disable, prefer }) {
        database.connection.sslMode = mode;
        std::stop_source source;
        const auto attempt = std::make_shared<MySQLEngine>(database.connection, "")->connect(source.get_token());
        // Gives null until the client has arrived, so the stop comes while the engine waits for a
        // greeting. It also takes the connection out of the queue, and the second mode has to wait
        // for its own.
        ASSERT_TRUE(eventually([this] { return server.nextPendingConnection(); }));
        source.request_stop();
        EXPECT_EQ(failureOf([&] { wait(attempt); }), "Query was cancelled");
    }
}

TEST_F(MySQLStranger, WhoFallsSilentAfterTheLoginCanBeStopped)
{
    settings().setValue(UserSettings::connectionTimeoutSeconds, 600);
    const QByteArray done = "\0\0\0\2\0\0\0"_ba;
    QByteArrayList replies;
    int unanswered = 0;
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = server.nextPendingConnection();
        client->write(greeting("mysql_native_password"));
        // Each connection copies the replies as they are when it arrives. Later changes to the
        // list therefore reach new connections and not those already open.
        QObject::connect(client, &QTcpSocket::readyRead, [&, client, left = replies]() mutable {
            client->readAll();
            if (left.isEmpty())
                ++unanswered;
            else
                client->write(left.takeFirst());
        });
    });
    database.connection.sslMode = disable;
    const auto engine = std::make_shared<MySQLEngine>(database.connection, "");
    // Waits until the client has said something that the script does not answer, and stops it
    // then. The counter starts at zero each time, as the call before has left it above that.
    const auto expectStop = [&](const auto &start, const QString &outcome) {
        unanswered = 0;
        std::stop_source source;
        const auto work = requestFor(RequestOwner::user, [&] { return start(source.get_token()); });
        ASSERT_TRUE(eventually([&] { return unanswered > 0; }));
        source.request_stop();
        EXPECT_EQ(failureOf([&] { wait(work); }), outcome);
    };
    // The greeting has sequence number 0 and the client's login 1, so the reply is number 2. What
    // the client sends after the login finds the script empty.
    replies = { packet(2, done) };
    expectStop([&](std::stop_token stop) { return engine->connect(stop); }, "Query was cancelled");

    // Here the connection that is to end the statement is not answered either.
    replies << packet(1, done) + packet(1, done);
    wait(engine->connect());
    // Has to come after the connect above. The open session has its full copy of the script, while
    // the connection that is to end the statement gets an answer to its login and then silence.
    replies.resize(1);
    expectStop([&](std::stop_token stop) { return engine->execute("SELECT 1", stop); },
               DatabaseError::cancelUnconfirmed(true).message());
}

TEST_F(MySQLStranger, WhoAsksForThePasswordInClearTextDoesNotGetIt)
{
    const std::tuple<QByteArray, QByteArray, const char *> cases[] {
        { "mysql_native_password", "\xfemysql_clear_password\0"_ba, "Unsupported auth plugin" },
        // These two send it as it is where they take the line to be safe.
        { "mysql_native_password", "\xfesha256_password\0saltsaltsaltsaltsalt\0"_ba, "" },
        { "caching_sha2_password", "\1\4", "" },
    };
    for (const auto &[plugin, demand, outcome] : cases) {
        for (const SSLMode mode : { disable, prefer }) {
            QByteArray heard;
            // Context of the connections below, which end with it. Otherwise the handlers of
            // earlier cases would answer later ones too. It is declared after heard and so
            // destroyed first, before what the handlers write to is gone.
            const QObject thisCase;
            QObject::connect(&server, &QTcpServer::newConnection, &thisCase, [&] {
                QTcpSocket *client = server.nextPendingConnection();
                client->write(greeting(plugin));
                QObject::connect(client, &QTcpSocket::readyRead, &thisCase, [&, client] {
                    // Has to be read before the append. The first message is the login and gets
                    // the demand; the next would be the answer to it, and is recorded before the
                    // line is closed.
                    const bool isFirst = heard.isEmpty();
                    heard += client->readAll();
                    if (isFirst)
                        client->write(packet(2, demand));
                    else
                        client->close();
                });
            });
            EXPECT_THAT(outcomeOf(database, mode), HasSubstr(outcome));
            // Proves that the login arrived in readable form. Without this, the search for the
            // password could pass because nothing was heard.
            EXPECT_TRUE(heard.contains("tester"));
            EXPECT_FALSE(heard.contains("the password")) << demand.toStdString();
        }
    }
}

TEST_F(MySQLStranger, WhoCouldReadThePasswordOnAnOpenLineIsNotAnswered)
{
    database.connection.host = elsewhere;
    // Builds the request to switch to another method: a marker, the method's name, and a new salt
    // of "salt" five times.
    const auto asked = [](const QByteArray &method) { return "\xfe" + method + "\0saltsaltsaltsaltsalt\0"_ba; };
    const std::tuple<QByteArray, QByteArray, const char *> cases[] {
        { "sha256_password", asked("sha256_password"), "SSH tunnel" },
        { "caching_sha2_password", asked("caching_sha2_password"), "SSH tunnel" },
        { "caching_sha2_password", "\1\4", "Error in server handshake" },
        { "mysql_native_password", asked("caching_sha2_password"), "SSH tunnel" },
        { "mysql_native_password", asked("sha256_password"), "SSH tunnel" },
        { "mysql_native_password", asked("mysql_clear_password"), "SSH tunnel" },
        { "dialog", asked("dialog"), "SSH tunnel" },
    };
    for (const auto &[greeted, demand, outcome] : cases) {
        int answers = 0;
        const QObject thisCase;
        QObject::connect(&server, &QTcpServer::newConnection, &thisCase, [&] {
            QTcpSocket *client = server.nextPendingConnection();
            client->write(greeting(greeted));
            QObject::connect(client, &QTcpSocket::readyRead, &thisCase, [&, client] {
                client->readAll();
                ++answers;
                client->write(packet(2, demand));
            });
        });
        EXPECT_THAT(outcomeOf(database, prefer), HasSubstr(outcome)) << greeted.toStdString() << demand.toStdString();
        // The login is the one message allowed. A second would be the client's answer to the
        // demand, whatever it holds.
        EXPECT_EQ(answers, 1);
    }
}

// MariaDB has neither this login nor this type. The replies are written after the description of MySQL's protocol.
TEST_F(MySQLStranger, WhoSpeaksLikeMySQL8GetsASHA2LoginAndSendsJSONCells)
{
    const QByteArray endOfList = "\xfe\0\0\2\0"_ba;
    const QByteArray jsonColumn = "\3def\0\0\0\1j\0\x0c\x3f\0\xff\xff\xff\xff\xf5\x90\0\0\0\0"_ba;
    const QByteArray done = "\0\0\0\2\0\0\0"_ba;
    // One entry for each time the client speaks: its login, what it sends after that, and the
    // query. Numbers go on from the login at 2 and start at 1 again for replies to statements. The
    // cell's length is 6 because é takes two bytes: 1 + 1 + 2 + 1 + 1.
    QByteArrayList replies { packet(2, "\1\3") + packet(3, done), packet(1, done) + packet(1, done),
                             packet(1, "\1") + packet(2, jsonColumn) + packet(3, endOfList) + packet(4, "\6[\"é\"]")
                                 + packet(5, endOfList) };
    QByteArray heard;
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = server.nextPendingConnection();
        client->write(greeting("caching_sha2_password"));
        QObject::connect(client, &QTcpSocket::readyRead, [&, client] {
            heard += client->readAll();
            if (!replies.isEmpty())
                client->write(replies.takeFirst());
        });
    });
    database.connection.sslMode = disable;
    const auto engine = std::make_shared<MySQLEngine>(database.connection, database.password);
    wait(engine->connect());
    const QueryResult result = wait(engine->execute("SELECT j FROM t"));
    EXPECT_EQ(result.columns.value(0).dataType, "json");
    EXPECT_EQ(result.value(0, 0), DatabaseValue::json("[\"é\"]"));

    const auto sha256
        = [](const QByteArray &bytes) { return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256); };
    QByteArray proof = sha256("the password");
    // The client proves that it knows the password by SHA256(password) XOR
    // SHA256(SHA256(SHA256(password)) + salt). The second operand is computed before the transform
    // overwrites proof in place, which still holds the plain hash at that time.
    std::ranges::transform(proof, sha256(sha256(proof) + "salt"_ba.repeated(5)), proof.begin(), std::bit_xor<char>());
    EXPECT_TRUE(heard.contains(proof));
    EXPECT_FALSE(heard.contains("the password"));
}

TEST_F(MySQLStranger, WhoSpeaksNoMySQLOrRefusesEveryoneIsReported)
{
    // The third packet is well formed: its length of 0x17 is 23, three bytes followed by the 20 of
    // "Too many connections". The second one is complete as a packet too, but its greeting breaks
    // off after three bytes.
    const std::pair<QByteArray, const char *> cases[] {
        { "SSH-2.0-server\r\n", "Unknown protocol error" },
        { "\3\0\0\0\n5."_ba, "Unknown protocol error" },
        { "\x17\0\0\0\xff\x10\4Too many connections"_ba, "MySQL: Too many connections" },
        { "", "Connection closed." },
    };
    for (const auto &[greeting, outcome] : cases) {
        const QObject thisCase;
        QObject::connect(&server, &QTcpServer::newConnection, &thisCase, [&] {
            QTcpSocket *client = server.nextPendingConnection();
            client->write(greeting);
            // Closing sends what has been written first, so the client gets the whole text before
            // the line ends.
            client->close();
        });
        EXPECT_THAT(outcomeOf(database, prefer), HasSubstr(outcome));
    }
}

}

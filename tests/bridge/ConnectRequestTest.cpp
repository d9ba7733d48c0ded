/*
 * Sends connect requests the way the command line does and checks what is opened, what is saved
 * and what is replied. Most tests turn a test database into a request, pass it through ask() and
 * then compare the reply with the state of connections and with the stored password. The fixture
 * puts a key ring in place first, because the password checks read from it. Where a connect has to
 * be still running, a MongoDB server holds back one command until the test lets it go.
 */
#include "BridgeTest.h"

#include "model/engine/SessionWork.h"
#include "platform/OwnerCheck.h"
#include "support/MongoServer.h"
#include "support/PostgreSQLServer.h"

#include <QSignalSpy>

using namespace std::chrono_literals;

namespace {

struct ConnectRequests : BridgeTest {
    ConnectRequests() { KeyRing::use(); }

    // Copies each address field, so that a request finds a connection saved from the same
    // database. The tests change single fields afterwards; the SSL mode and the environment are
    // plain starting values.
    static CLIConnectRequest requestFor(const TestDatabase &database)
    {
        const Connection &connection = database.connection;
        return { .type = rawValue(connection.type),
                 .host = connection.host,
                 .port = connection.port,
                 .user = connection.user,
                 .password = database.password,
                 .database = connection.database,
                 .filePath = connection.filePath,
                 .sslMode = "disable",
                 .environment = "local" };
    }

    // Waits for the whole reply, so once it returns the test can look at connections, unless the
    // reply itself says that the work goes on.
    static CLIConnectResponse ask(const CLIConnectRequest &request)
    {
        return replyTo<CLIConnectResponse>(begin(request));
    }

    static std::optional<QString> storedPassword(const Connection &connection)
    {
        return wait(ConnectionSecrets::read(connection)).password;
    }

    // A successful reply: success is true and the other members, error among them, keep their
    // defaults.
    const CLIConnectResponse opened { true };
};

}

TEST_F(ConnectRequests, ANewDatabaseIsSavedOpenedAndFoundAgain)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    CLIConnectRequest request = requestFor(database);
    // Neither this text nor "prod" below is taken as a strict mode or as production: the checks
    // expect prefer, development and green.
    request.sslMode = "verify_full";
    request.environment = "prod";
    // Has to exist before the first request, because a spy counts only the signals sent after it
    // was made.
    const QSignalSpy announcements(&handler, &CLIConnectionHandler::opened);
    ASSERT_EQ(ask(request), opened);

    // A second manager is made so that the values come from what was saved and not from what the
    // fixture's own manager holds in memory.
    const Connection saved = ConnectionManager().connections().value(0);
    EXPECT_EQ(connections.activeConnection()->id, saved.id);
    EXPECT_EQ(saved.name, request.database);
    EXPECT_EQ(saved.sslMode, SSLMode::prefer);
    EXPECT_EQ(saved.environment, ConnectionEnvironment::development);
    EXPECT_EQ(saved.color, ConnectionColor::green);
    EXPECT_EQ(storedPassword(saved), database.password);

    // Without a password the request can succeed only with the stored one, so this also shows that
    // the saved connection was found. The new environment must not overwrite the saved one, and
    // reopening is announced like the first opening, which makes two signals.
    request.password.reset();
    request.environment = "staging";
    EXPECT_EQ(ask(request), opened);
    ASSERT_EQ(connections.connections().size(), 1);
    EXPECT_EQ(connections.connections()[0].environment, ConnectionEnvironment::development);
    EXPECT_EQ(announcements.size(), 2);
}

TEST_F(ConnectRequests, TheStricterSSLModeHoldsForTheSessionAndTheSavedOneStays)
{
    using enum SSLMode;
    // The server offers TLS with a certificate that does not pass verification. Encrypting modes
    // get through, while verifyCa and verifyFull are refused, which makes the mode that was really
    // used visible.
    const TestDatabase database = PostgreSQLServer::startWithTLS(Certificates::Kind::untrusted);
    // Without an assumption the stricter of both modes counts: saved require and asked disable
    // give require, saved disable and asked prefer give prefer. When the asked mode is only
    // assumed, the saved one counts, even if it is weaker: saved disable and assumed prefer give
    // disable. For saved verifyCa and assumed prefer this means a refusal.
    struct {
        SSLMode saved;
        SSLMode asked;
        std::optional<bool> isAssumed;
        /// Nothing when the certificate is refused.
        std::optional<SSLMode> used;
    } const cases[] {
        { disable, require, {}, require },  { require, disable, {}, require }, { disable, prefer, {}, prefer },
        { disable, prefer, true, disable }, { prefer, verifyFull, {}, {} },    { verifyCa, prefer, true, {} },
    };
    for (const auto &[saved, asked, isAssumed, used] : cases) {
        // Each round starts from the same connection, id included, so save() replaces the entry of
        // the round before. The check for exactly one connection relies on that.
        Connection connection = database.connection;
        connection.sslMode = saved;
        save({ connection, database.password });
        CLIConnectRequest request = requestFor(database);
        request.sslMode = rawValue(asked);
        request.assumesSSLMode = isAssumed;
        const CLIConnectResponse response = ask(request);
        SCOPED_TRACE(QString(rawValue(saved)) + ' ' + rawValue(asked));
        EXPECT_EQ(response.success, used.has_value());
        if (used)
            EXPECT_EQ(connections.activeConnection()->sslMode, *used);
        else
            EXPECT_TRUE(response.error.value().contains("certificate")) << *response.error;
        ASSERT_EQ(connections.connections().size(), 1);
        // Even where the session ran with a stricter mode, that mode must not be written back.
        EXPECT_EQ(connections.connections()[0].sslMode, saved);
    }
}

TEST_F(ConnectRequests, OnlyAPasswordThatWorksReplacesTheSavedOne)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    // The saved password is wrong too, so the later success can come only from the password in the
    // request.
    save({ database.connection, "saved" });
    // Fails at the server's login, and the stored password must survive that.
    const auto refusal = ask(requestFor({ database.connection, "stale" }));
    EXPECT_FALSE(refusal.success);
    EXPECT_TRUE(refusal.error.value().contains("password authentication failed")) << *refusal.error;
    EXPECT_EQ(storedPassword(database.connection), "saved");

    EXPECT_EQ(ask(requestFor(database)), opened);
    EXPECT_EQ(storedPassword(database.connection), database.password);
}

TEST_F(ConnectRequests, ForSQLiteTheFileDecides)
{
    const SQLTestDatabase first(DatabaseType::sqlite, "CREATE TABLE first (id int)");
    const SQLTestDatabase second(DatabaseType::sqlite, "CREATE TABLE second (id int)");
    CLIConnectRequest throughLink = requestFor(first);
    throughLink.filePath = TestRun::makeFolder() + "/link";
    // Another name for the same file; it must not lead to another entry.
    throughLink.database = "link";
    QFile::link(*first.connection.filePath, *throughLink.filePath);

    // Three requests lead to two saved connections, because the link is resolved to the first
    // file. Each file has a table of its own name, so the first table in the schema tells which
    // file is open.
    const std::pair<CLIConnectRequest, const char *> steps[]
        = { { requestFor(first), "first" }, { requestFor(second), "second" }, { throughLink, "first" } };
    for (const auto &[request, table] : steps) {
        ASSERT_EQ(ask(request), opened);
        EXPECT_EQ(connections.currentSchema()->tables().value(0).name, table);
    }
    EXPECT_EQ(connections.connections().size(), 2);
}

TEST_F(ConnectRequests, ProductionIsMarkedAndStaysSavedWhenItCannotBeOpened)
{
    // The file does not exist, so opening fails, yet the entry is kept, with the colour and the
    // Touch ID requirement that production brings.
    EXPECT_FALSE(ask({ .type = "sqlite", .filePath = "/no/such/file", .environment = "production" }).success);
    const Connection saved = connections.connections().value(0);
    EXPECT_EQ(saved.color, ConnectionColor::red);
    EXPECT_TRUE(saved.requiresTouchID);
}

TEST_F(ConnectRequests, APasswordThatComesAlongNeedsNoOwnerCheck)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    int questions = 0;
    // Counts how often the owner is asked and always declines, so a request that depends on the
    // answer has to fail.
    setOwnerPrompt([&questions](const QString &, const Asker &) {
        ++questions;
        return QtFuture::makeReadyFuture(false);
    });
    CLIConnectRequest request = requestFor(database);
    request.environment = "production";
    EXPECT_EQ(ask(request), opened);
    EXPECT_EQ(questions, 0);
    // Now the password would have to come from the saved entry, which asks the owner first. The
    // refusal makes the request fail after exactly one question.
    request.password.reset();
    EXPECT_FALSE(ask(request).success);
    EXPECT_EQ(questions, 1);
    // The prompt holds a reference to the local questions, so it is removed before that goes out
    // of scope.
    setOwnerPrompt({});
}

TEST_F(ConnectRequests, WhatIsRefusedIsNotSaved)
{
    // A type that is not known is turned down by name before anything is stored.
    EXPECT_EQ(ask({ .type = "postgres" }).error, "Unknown database type: postgres");
    EXPECT_TRUE(connections.connections().isEmpty());
}

TEST_F(ConnectRequests, ALaterOneTakesThePlaceOfAConnectThatStillRuns)
{
    MongoServer slow;
    slow.holdBack("listDatabases");
    launch(connections.connect(slow.database().connection));
    // Waits until the server holds the command, so that the first connect is certainly under way
    // when the second request arrives.
    ASSERT_TRUE(eventually([&] { return slow.heldCount() == 1; }));
    const SQLTestDatabase wanted(DatabaseType::sqlite);
    EXPECT_EQ(ask(requestFor(wanted)), opened);
    EXPECT_EQ(connections.activeConnection()->type, DatabaseType::sqlite);
}

TEST_F(ConnectRequests, WithoutAKeyRingThePasswordServesThisSession)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    // Stopped before the first request, so the password can never be stored. Both requests carry
    // it themselves: the first makes a new entry, the second finds that entry again.
    KeyRing::stop();
    EXPECT_EQ(ask(requestFor(database)), opened) << "new";
    EXPECT_EQ(ask(requestFor(database)), opened) << "saved";
    EXPECT_EQ(connections.connections().size(), 1);
}

TEST_F(ConnectRequests, TheSameAddressBehindATunnelIsAnotherDatabase)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    Connection tunnelled = database.connection;
    // Host, port, user and database stay the same, so the tunnel is the only difference from the
    // request.
    tunnelled.sshConfig = SSHConfig { .host = "127.0.0.1", .port = 1 };
    save({ tunnelled, "of the far one" });

    ASSERT_EQ(ask(requestFor(database)), opened);
    // Reusing the tunnelled entry would also overwrite its password, hence the check that follows.
    EXPECT_NE(connections.activeConnection()->id, tunnelled.id);
    EXPECT_EQ(storedPassword(tunnelled), "of the far one");
}

TEST_F(ConnectRequests, ALateOneIsToldSoAndStillOpens)
{
    MongoServer slow;
    slow.holdBack("listDatabases");
    // The limit has to be in force before the request is sent. With the command held back, 50 ms
    // pass without a connection.
    restart({ .connect = 50ms });
    EXPECT_EQ(ask(requestFor(slow.database())).error, "Timed out");
    // The time limit ends only the waiting for a reply, not the connect, which finishes once the
    // server answers.
    slow.release();
    EXPECT_TRUE(eventually([this] { return connections.activeConnection().has_value(); }));
}

TEST_F(ConnectRequests, OneWhoseQuestionWaitsIsToldSoAndOpensWithTheAnswer)
{
    const SQLTestDatabase old(DatabaseType::sqlite, "CREATE TABLE a (id int)");
    const SQLTestDatabase wanted(DatabaseType::sqlite, "CREATE TABLE b (id int)");
    openInWindow(old);
    // Keeps work open in the old database for the whole test, so that switching away from it has
    // to be confirmed.
    const auto script = connections.activeEngine()->work().begin({}, {});
    QPromise<bool> answer;
    const std::shared_ptr<const void> question = std::make_shared<int>();
    // Notes a question with the asker and returns a future that stays unfinished until the test
    // answers. The 50 ms therefore run out while the question is open, and the reply tells of the
    // question instead of a timeout.
    connections.hooks().confirmLeaving = [&](const Asker &asker, const QString &) {
        *asker.question = question;
        return asTask(answer.future());
    };

    restart({ .connect = 50ms });
    EXPECT_EQ(ask(requestFor(wanted)).error, "Brindle has a question about this. It waits for you in the window.");
    // The result goes in between start and finish, since a finished promise takes no more results.
    answer.start();
    answer.addResult(true);
    answer.finish();
    EXPECT_TRUE(eventually([&] { return connections.activeConnection()->filePath == wanted.connection.filePath; }));
}

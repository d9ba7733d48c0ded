#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/driver/MongoURI.h"
#include "model/UserSettings.h"
#include "support/MongoServer.h"
#include "support/Testing.h"

#include <QTcpServer>
#include <mongoc/mongoc.h>

using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// Empty when the engine connects and can be used.
std::string connectFailure(const Connection &connection, std::optional<QString> password = {},
                           std::optional<int> tunnelPort = {})
{
    const auto engine = std::make_shared<MongoEngine>(connection, password, tunnelPort);
    const QString failure = failureOf([&engine] {
        wait(engine->connect());
        wait(engine->listDatabases());
    });
    wait(engine->disconnect());
    return failure.toStdString();
}

}

TEST(MongoURI, IsBuiltFromTheConnection)
{
    const std::pair<Connection, std::optional<QString>> cases[] {
        { { .host = "db1", .port = 27017, .database = "shop" }, "mongodb://db1:27017/shop" },
        { { .host = "db1", .port = 27017, .mongoUseSrv = true }, "mongodb+srv://db1" },
        { { .host = "::1", .port = 1 }, "mongodb://[::1]:1" },
        { { .host = "db1", .user = "a@b:é" }, "mongodb://a%40b%3A%C3%A9:p%2Fw%25+~@db1" },
        { { .host = "db1", .database = "shop?tls=false" }, "mongodb://db1/shop%3Ftls%3Dfalse" },
        { { .host = "x",
            .mongoHosts = { { "a:1", "b:2" } },
            .mongoAuthSource = "$external",
            .mongoAuthMechanism = "",
            .mongoReplicaSet = "r&s=0",
            .mongoReadPreference = "nearest",
            .mongoWriteConcern = "majority",
            .mongoTLS = false },
          "mongodb://a:1,b:2?authSource=$external&replicaSet=r%26s%3D0&readPreference=nearest&w=majority&tls=false" },
        { { .host = "x", .user = "y", .connectionString = "mongodb://app@h/?a=b" }, "mongodb://app:p%2Fw%25+~@h/?a=b" },
        { { .connectionString = "mongodb://app:own@h" }, "mongodb://app:own@h" },
        { { .connectionString = "mongodb://alice@foo@h" }, "mongodb://alice%40foo:p%2Fw%25+~@h" },
        { { .connectionString = "mongodb://alice@foo:bar@h/?a=b@c" }, "mongodb://alice%40foo:bar@h/?a=b@c" },
        { { .user = "y", .connectionString = "mongodb://h?appName=a@b" }, "mongodb://h?appName=a@b" },
        { { .port = 1, .connectionString = "" }, std::nullopt },
    };
    for (const auto &[connection, uri] : cases)
        EXPECT_EQ(buildURI(connection, "p/w%+~"), uri);
    EXPECT_EQ(buildURI({ .host = "h", .user = "app" }, ""), "mongodb://app@h");
}

TEST(MongoServerVersion, IsReadLenientlyAndComparedByNumbers)
{
    const std::pair<QString, std::optional<MongoServerVersion>> cases[] {
        { "7.0.2", { { 7, 0, 2 } } }, { "4.4.0-rc1", { { 4, 4 } } }, { "5.0.3.1", { { 5, 0, 3 } } },
        { "x.+1..2", { { 1, 2 } } },  { "abc", std::nullopt },       { "-", std::nullopt },
    };
    for (const auto &[text, version] : cases)
        EXPECT_EQ(MongoServerVersion::parse(text), version) << text;
    EXPECT_TRUE(MongoCapabilities().supports({ 99 }));
    EXPECT_TRUE((MongoCapabilities { { { 3, 6 } } }.supports({ 3, 6 })));
    EXPECT_FALSE((MongoCapabilities { { { 9, 9, 9 } } }.supports({ 10 })));
}

TEST(MongoConnect, ReadsTheVersionWhenTheServerTellsIt)
{
    MongoServer server;
    const auto connectedVersion = [&server] {
        const auto engine = std::make_shared<MongoEngine>(server.database().connection);
        wait(engine->connect());
        wait(engine->disconnect());
        return engine->serverVersion();
    };
    EXPECT_EQ(connectedVersion(), MongoServerVersion { 7 });
    server.setFailureReply("buildInfo", "no");
    EXPECT_EQ(connectedVersion(), std::nullopt);
}

/// The driver would count to the end, whoever stops the login.
TEST(MongoConnect, HashesThePasswordOnlyAsOftenAsALoginMayTake)
{
    MongoServer server({ .password = "secret" });
    const QByteArray challenge = QByteArray("r=nonce,s=c2FsdA==,i=2147483647").toBase64();
    server.setReplyBytes("saslStart",
                         MongoServer::toBSON(R"({"ok": 1, "conversationId": 1, "done": false, "payload":
                             {"$binary": {"base64": ")"
                                             + challenge + R"(", "subType": "00"}}})"));
    EXPECT_THAT(connectFailure(server.database().connection, "secret"), testing::HasSubstr("hashed so often"));
}

TEST(MongoConnect, LogsInWithThePasswordAndNeverRepeatsIt)
{
    const QString password = "p@ss:/?#%41+";
    MongoServer server({ .password = password });
    const Connection byURI { .connectionString = QString("mongodb://tester@127.0.0.1:%1").arg(server.port()) };
    const Connection withOptions {
        .host = "127.0.0.1", .port = server.port(), .user = "tester", .mongoAuthSource = "admin"
    };
    for (const Connection &connection : { server.database().connection, byURI, withOptions }) {
        EXPECT_EQ(connectFailure(connection, password), "");
        EXPECT_EQ(connectFailure(connection, "wrong"),
                  "Connection failed: MongoDB ping failed: Authentication failed.");
    }
    EXPECT_EQ(connectFailure({ .connectionString = "mongodb://u:se/cret?x=@h" }),
              "Connection failed: mongoc_client_new returned nil");
}

TEST(MongoConnect, FailsWithoutAServer)
{
    EXPECT_EQ(connectFailure({}), "Connection failed: Invalid MongoDB URI — host is empty");
    EXPECT_THAT(connectFailure({ .host = "127.0.0.1", .port = TestRun::freePort() }),
                StartsWith("Connection failed: MongoDB ping failed: "));
}

TEST(MongoConnect, GivesUpOnASilentServerAfterTheUsersTimeLimit)
{
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    settings().setValue(UserSettings::connectionTimeoutSeconds, 1);
    const QDeadlineTimer driversOwnLimit(MONGOC_DEFAULT_CONNECTTIMEOUTMS);
    EXPECT_THAT(connectFailure({ .host = "127.0.0.1", .port = silent.serverPort() }), HasSubstr("timeout"));
    EXPECT_FALSE(driversOwnLimit.hasExpired());
}

TEST(MongoConnect, ThroughATunnelReachesNothingElse)
{
    MongoServer named, tunnel;
    EXPECT_EQ(
        connectFailure({ .connectionString = QString("mongodb://127.0.0.1:%1").arg(named.port()) }, {}, tunnel.port()),
        "");
    EXPECT_TRUE(named.commands("ping").isEmpty());
    EXPECT_EQ(tunnel.commands("ping").size(), 1);

    for (const char *uri : { "mongodb+srv://cluster.database.test", "mongodb://a.test,b.test" }) {
        EXPECT_EQ(connectFailure({ .connectionString = uri }, {}, tunnel.port()),
                  "Connection failed: An SSH tunnel leads to one server. Name one host and turn SRV off.");
    }
    EXPECT_THAT(connectFailure(named.database().connection, {}, TestRun::freePort()),
                HasSubstr("The SSH tunnel is closed"));
}

TEST(MongoConnect, ChecksTheCertificateAgainstTheNamedHostAlsoThroughATunnel)
{
    using enum Certificates::Kind;
    const std::tuple<Certificates::Kind, QString, bool> cases[] {
        { good, "", true },
        { wrongName, "", false },
        { untrusted, "", false },
        { wrongName, "&tlsAllowInvalidHostnames=true", true },
        { untrusted, "&tlsInsecure=true", true },
    };
    for (const auto &[certificate, waiver, isAccepted] : cases) {
        SCOPED_TRACE(int(certificate));
        MongoServer server({ .certificate = certificate });
        const auto connection = [&](const QString &host) {
            return Connection { .connectionString
                                = "mongodb://" + host + "/?tls=true&tlsCAFile=" + Certificates::authority() + waiver };
        };
        for (const std::string &failure : { connectFailure(connection(QString("127.0.0.1:%1").arg(server.port()))),
                                            connectFailure(connection("database.test"), {}, server.port()) }) {
            EXPECT_EQ(failure.empty(), isAccepted) << failure;
        }
    }
    // The tunnel's own address, for which the certificate is valid, does not count.
    MongoServer server({ .certificate = good });
    EXPECT_THAT(connectFailure(
                    { .connectionString = "mongodb://elsewhere.test/?tls=true&tlsCAFile=" + Certificates::authority() },
                    {}, server.port()),
                HasSubstr("certificate"));
}

/*
 * Tests how PostgreSQLEngine logs in: how its TLS modes judge a certificate, how a refusal is
 * worded, when a password may be sent and when an attempt ends. Some tests use databases from
 * createDatabase() and startWithTLS(); others use listeners that write raw protocol messages and
 * so control exactly what the client sees. The listeners' handlers run on the test's own thread
 * when its event loop turns, and they share variables with the test body, which sets them before
 * it connects. Failures are mostly compared as text through failureOf(), where an empty string
 * stands for success.
 */
#include "engines/sql/postgresql/PostgreSQLEngine.h"

#include "model/UserSettings.h"
#include "support/PostgreSQLServer.h"
#include "support/Silence.h"
#include "support/Testing.h"

#include <QDir>
#include <QSslSocket>
#include <QTcpServer>
#include <QTcpSocket>
#include <QtEndian>

using namespace PostgreSQLServer;
using testing::HasSubstr;

namespace {

/// "tls", "plain" or "refused".
QString outcomeOfConnecting(TestDatabase database, SSLMode mode, std::optional<QString> certificateHost = {})
{
    database.connection.sslMode = mode;
    const auto engine = std::make_shared<PostgreSQLEngine>(database.connection, database.password, certificateHost);
    // A failure of whatever cause gives the same word, so a caller that cares about the reason has
    // to look at the message itself.
    if (!failureOf([&] { wait(engine->connect()); }).isEmpty())
        return "refused";
    const QueryResult result = wait(engine->execute("SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()"));
    return result.value(0, 0).asBoolean() ? "tls" : "plain";
}

// The words come in the order of the modes in the loop: "plain tls tls tls refused" means that
// verifyFull alone turned the server down.
QString outcomesOfAllModes(const TestDatabase &database)
{
    using enum SSLMode;
    QStringList outcomes;
    for (const SSLMode mode : { disable, prefer, require, verifyCa, verifyFull })
        outcomes << outcomeOfConnecting(database, mode);
    return outcomes.join(' ');
}

}

TEST(PostgreSQLLogin, JudgesTheCertificateAsTheModeSays)
{
    const TestDatabase good = startWithTLS(Certificates::Kind::good);
    const TestDatabase wrongName = startWithTLS(Certificates::Kind::wrongName);
    const TestDatabase untrusted = startWithTLS(Certificates::Kind::untrusted);
    EXPECT_EQ(outcomesOfAllModes(createDatabase()), "plain plain refused refused refused");

    // Without authorities of the user's own the system's decide, and they have signed none of these.
    EXPECT_EQ(outcomesOfAllModes(untrusted), "plain tls tls refused refused");
    TestDatabase verified = good;
    verified.connection.sslMode = SSLMode::verifyFull;
    EXPECT_THAT(failureOf([&] { connectedEngine(verified); }).toStdString(), HasSubstr("certificate verify failed"));

    QDir::home().mkdir(".postgresql");
    // libpq looks for authorities in this file of the home directory by default, so the
    // expectations above have to come before the copy and those below depend on it. QFile::copy()
    // does not overwrite, so a file already there would end the test here.
    ASSERT_TRUE(QFile::copy(Certificates::authority(), QDir::home().filePath(".postgresql/root.crt")));
    EXPECT_EQ(outcomesOfAllModes(good), "plain tls tls tls tls");
    EXPECT_EQ(outcomesOfAllModes(wrongName), "plain tls tls tls refused");
    EXPECT_EQ(outcomeOfConnecting(untrusted, SSLMode::verifyCa), "refused");

    // Through a tunnel the saved host counts, not the address.
    EXPECT_EQ(outcomeOfConnecting(wrongName, SSLMode::verifyFull, "elsewhere.test"), "tls");
    // The certificate that passed verifyFull by its address above fails once another host is given
    // to judge it by.
    EXPECT_EQ(outcomeOfConnecting(good, SSLMode::verifyFull, "elsewhere.test"), "refused");
}

TEST(PostgreSQLLogin, TakesNamesAndPasswordsLiterallyAndGivesTheCodeOfARefusal)
{
    TestDatabase database = createDatabase();
    // libpq can read a database name with an equals sign as a whole connection string, and there
    // this one would change the port and leave a quote open. The name serves as user and database,
    // so both have to arrive untouched.
    const QString name = "port=1 '" + database.connection.database;
    query(database, "CREATE USER \"" + name + R"(" PASSWORD 'a''b\c d')");
    query(database, "CREATE DATABASE \"" + name + "\" ENCODING LATIN1 TEMPLATE template0");
    database.connection.user = database.connection.database = name;
    // The password is still the one that came with the database, not the new user's, so this login
    // must fail. The exception is caught here instead of through failureOf() because its kind and
    // SQLSTATE are checked as well as its text.
    try {
        connectedEngine(database);
        FAIL();
    } catch (const DatabaseError &error) {
        EXPECT_EQ(error.kind(), DatabaseError::Kind::connectionFailed);
        EXPECT_EQ(error.sqlState(), "28P01");
        EXPECT_THAT(error.what(),
                    testing::EndsWith("FATAL:  password authentication failed for user \"" + name.toStdString() + '"'));
    }
    database.password = R"(a'b\c d)";
    // In LATIN1 the letter is the single byte 233, which is not valid UTF-8 by itself, so the
    // comparison holds only if the text is converted on its way.
    EXPECT_EQ(wait(connectedEngine(database)->execute("SELECT chr(233)")).value(0, 0), DatabaseValue::text("é"));
}

TEST(PostgreSQLLogin, ARefusalThroughATunnelDoesNotNameTheTunnelsPort)
{
    const auto engine = std::make_shared<PostgreSQLEngine>(createDatabase().connection, "wrong", "database.test");
    EXPECT_EQ(failureOf([&] { wait(engine->connect()); }),
              R"(Connection failed: FATAL:  password authentication failed for user "tester")");
}

TEST(PostgreSQLLogin, OnAnOpenLineNobodyGetsThePasswordInPlainTextUnlessTheUserChoseSo)
{
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::AnyIPv4));
    // The sizes are spelled out because the bytes contain zeros, at which a QByteArray made from a
    // plain literal would end. The length inside a message counts itself but not the letter before
    // it: 8 and 12 here, for 9 and 13 bytes.
    const QByteArray request("R\0\0\0\x08\0\0\0\x03", 9), requestForHash("R\0\0\0\x0C\0\0\0\x05salt", 13);
    QByteArray answerWithoutTLS;
    QByteArrayList answers;
    QByteArray received;
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = server.nextPendingConnection();
        QObject::connect(client, &QTcpSocket::readyRead, [&, client] {
            const QByteArray message = client->readAll();
            received += message;
            // A request for TLS is eight bytes, a length and a code; the startup message also
            // carries parameters and is longer.
            const bool isAskedForTLS = message.size() == 8;
            if (isAskedForTLS)
                client->write(answerWithoutTLS);
            else if (message.startsWith('p'))
                client->close();
            else
                for (const QByteArray &piece : answers) {
                    client->write(piece);
                    client->waitForBytesWritten();
                    QThread::msleep(50);
                }
        });
    });
    // Columns: host, TLS mode, answer to the request for TLS, pieces sent after the startup
    // message, and whether the password should arrive. The second row cuts the 9-byte request
    // after 6 bytes, the third puts it behind a request for a hash, and the fourth sends it
    // together with the refusal of TLS. The last two rows show what permits sending: the mode
    // disable or a loopback address.
    const std::tuple<const char *, SSLMode, QByteArray, QByteArrayList, bool> cases[] {
        // The address leads to this machine, but is not taken for its own.
        { "0.0.0.0", SSLMode::prefer, "N", { request }, false },
        { "0.0.0.0", SSLMode::prefer, "N", { request.first(6), request.sliced(6) }, false },
        { "0.0.0.0", SSLMode::prefer, "N", { requestForHash + request }, false },
        { "0.0.0.0", SSLMode::prefer, "N" + request, { "E" }, false },
        { "0.0.0.0", SSLMode::disable, "N", { request }, true },
        { "127.0.0.1", SSLMode::prefer, "N", { request }, true },
    };
    for (const auto &[host, mode, withoutTLS, pieces, isSent] : cases) {
        answerWithoutTLS = withoutTLS;
        answers = pieces;
        received.clear();
        const auto engine = std::make_shared<PostgreSQLEngine>(
            Connection { .host = host, .port = server.serverPort(), .user = "u", .sslMode = mode }, "open sesame");
        const QString failure = failureOf([&] { wait(engine->connect()); });
        EXPECT_EQ(received.contains("open sesame"), isSent) << host << failure.toStdString();
        EXPECT_EQ(failure.contains("SSH tunnel"), !isSent) << failure.toStdString();
    }

    TestDatabase database = createDatabase();
    database.connection.host = "0.0.0.0";
    EXPECT_EQ(outcomeOfConnecting(database, SSLMode::prefer), "plain");

    // A refusal with TLS may be the one that matters, so it is told beside that of the attempt without.
    TestDatabase withTLS = startWithTLS(Certificates::Kind::good);
    withTLS.connection.host = "0.0.0.0";
    EXPECT_EQ(outcomeOfConnecting(withTLS, SSLMode::prefer), "tls");
    // Under prefer a login refused with TLS is tried again without, so that server yields two
    // messages and the one without TLS yields one.
    for (auto &[server, attempts] : { std::pair(database, 1), std::pair(withTLS, 2) }) {
        Connection connection = server.connection;
        connection.sslMode = SSLMode::prefer;
        const auto engine = std::make_shared<PostgreSQLEngine>(connection, "wrong");
        const QString failure = failureOf([&] { wait(engine->connect()); });
        EXPECT_EQ(failure.count("failed: FATAL:  password authentication failed"), attempts) << failure.toStdString();
        EXPECT_EQ(failure.count("connection to server"), attempts) << failure.toStdString();
    }
}

TEST(PostgreSQLLogin, OnAnOpenLineARequestForPlainTextIsSeenHoweverCloselyItFollowsAnother)
{
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::AnyIPv4));
    // Time between the request for a hash and the one for plain text. The loop below raises it
    // from 0 to 312 microseconds in steps of 8, to meet the client at different moments of its
    // work on the first.
    std::chrono::microseconds pause {};
    QByteArray received;
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = server.nextPendingConnection();
        // Otherwise the second small message could be held back until the first is acknowledged,
        // and the pause would lose its meaning.
        client->setSocketOption(QAbstractSocket::LowDelayOption, 1);
        QObject::connect(client, &QTcpSocket::readyRead, [&, client] {
            const QByteArray message = client->readAll();
            received += message;
            if (message.size() == 8) {
                client->write("N");
            } else if (!message.startsWith('p')) {
                client->write(QByteArray("R\0\0\0\x0C\0\0\0\x05salt", 13));
                client->flush();
                const auto end = std::chrono::steady_clock::now() + pause;
                while (std::chrono::steady_clock::now() < end)
                    continue;
                client->write(QByteArray("R\0\0\0\x08\0\0\0\x03", 9));
            } else if (message.contains("open sesame")) {
                client->close();
            }
        });
    });
    for (int attempt = 0; attempt < 40; ++attempt) {
        pause = std::chrono::microseconds(attempt * 8);
        received.clear();
        const auto engine = std::make_shared<PostgreSQLEngine>(
            Connection { .host = "0.0.0.0", .port = server.serverPort(), .user = "u", .sslMode = SSLMode::prefer },
            "open sesame");
        const QString failure = failureOf([&] { wait(engine->connect()); });
        ASSERT_FALSE(received.contains("open sesame")) << attempt;
        ASSERT_TRUE(failure.contains("SSH tunnel")) << failure.toStdString();
    }
}

TEST(PostgreSQLLogin, SaysOfAnOldServerThatItIsTooOld)
{
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    QObject::connect(&server, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = server.nextPendingConnection();
        QObject::connect(client, &QTcpSocket::readyRead, [client] {
            const QByteArray letIn("R\0\0\0\x08\0\0\0\0", 9), ready("Z\0\0\0\x05I", 6);
            // The length 0x1A is 26: 4 bytes for itself, 15 of name and 7 of value, both with
            // their closing zero. The letter in front makes 27.
            const QByteArray version("S\0\0\0\x1Aserver_version\0"
                                     "9.6.24\0",
                                     27);
            client->write(letIn + version + ready);
        });
    });
    const auto engine = std::make_shared<PostgreSQLEngine>(
        Connection { .host = "127.0.0.1", .port = server.serverPort(), .user = "u", .sslMode = SSLMode::disable }, "p");
    EXPECT_EQ(failureOf([&] { wait(engine->connect()); }),
              "Connection failed: This server is PostgreSQL 9.6.24. Brindle needs version 10 or later.");
}

/// libpq would count to the end, whoever stops the login. Each message comes in two parts.
TEST(PostgreSQLLogin, HashesThePasswordOnlyAsOftenAsALoginMayTake)
{
    struct Server final : QTcpServer {
        void incomingConnection(qintptr descriptor) override
        {
            auto *client = new QSslSocket(this);
            client->setSocketDescriptor(descriptor);
            client->setLocalCertificate(Certificates::certificate(Certificates::Kind::good));
            client->setPrivateKey(Certificates::key(Certificates::Kind::good), QSsl::Ec);
            connect(client, &QSslSocket::readyRead, this, [=, this] { answer(client); });
        }
        void answer(QSslSocket *client) const
        {
            const auto ask = [client](quint32 kind, const QByteArray &content) {
                // The digits are placeholders: 1 to 4 give way to the length, 5 to 8 to the kind.
                // With the 15 bytes of the first question the length becomes 23. The content needs
                // at least 5 bytes, as its last 5 are sent separately.
                QByteArray message("R12345678");
                qToBigEndian<quint32>(quint32(8 + content.size()), message.data() + 1);
                qToBigEndian<quint32>(kind, message.data() + 5);
                client->write(message + content.chopped(5));
                client->waitForBytesWritten();
                QThread::msleep(50);
                client->write(content.last(5));
            };
            const QByteArray message = client->readAll();
            if (message.size() == 8) {
                client->write("S");
                client->startServerEncryption();
            } else if (!message.startsWith('p')) {
                ask(10, QByteArray("SCRAM-SHA-256\0\0", 15));
            } else if (!message.contains("c=")) {
                // The server's nonce has to begin with the client's, which stands at the end of
                // its message, or the client gives up before it hashes.
                ask(11, "r=" + message.sliced(message.indexOf("r=") + 2) + "more,s=c2FsdA==,i=" + rounds);
            } else {
                // Reached when the client has sent its proof, so the error "no" shows that the
                // hashing was done.
                client->write(QByteArray("E\0\0\0\x10SFATAL\0Mno\0\0", 17));
            }
        }
        QByteArray rounds;
    } server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    for (const SSLMode mode : { SSLMode::disable, SSLMode::require }) {
        const auto engine = std::make_shared<PostgreSQLEngine>(
            Connection { .host = "127.0.0.1", .port = server.serverPort(), .user = "u", .sslMode = mode }, "p");
        server.rounds = "2147483647";
        EXPECT_THAT(failureOf([&] { wait(engine->connect()); }).toStdString(), HasSubstr("hashed so often"));
        server.rounds = "4096";
        EXPECT_THAT(failureOf([&] { wait(engine->connect()); }).toStdString(), HasSubstr("FATAL:  no"));
    }
}

TEST(PostgreSQLLogin, GivesUpOnASilentServer)
{
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const auto engine = std::make_shared<PostgreSQLEngine>(
        Connection { .host = "127.0.0.1", .port = silent.serverPort(), .user = "u" }, "p");

    // Long enough that the stop below, not the timeout, ends the attempt.
    settings().setValue(UserSettings::connectionTimeoutSeconds, 600);
    std::stop_source stop;
    const auto attempt = engine->connect(stop.get_token());
    // The stop must meet a login under way, so it waits until the connection has reached the
    // listener.
    ASSERT_TRUE(eventually([&] { return silent.hasPendingConnections(); }));
    stop.request_stop();
    EXPECT_EQ(failureOf([&] { wait(attempt); }), "Query was cancelled");

    settings().setValue(UserSettings::connectionTimeoutSeconds, 1);
    EXPECT_THAT(failureOf([&] { wait(engine->connect()); }).toStdString(), HasSubstr("timed out"));

    silent.close();
    EXPECT_THAT(failureOf([&] { wait(engine->connect()); }).toStdString(),
                HasSubstr("Connection refused\nIs the server running"));
    EXPECT_EQ(failureOf([&] { wait(engine->fetchSchema()); }), "Not connected to database");
}

TEST(PostgreSQLLogin, FindsTheServerBehindAnAddressThatIsSilent)
{
    SKIP_WITHOUT_SILENCE();
    TestDatabase database = createDatabase();
    QTcpServer silent;
    // The listed hosts share one port, so the silent listener takes the database's port on a
    // second loopback address.
    ASSERT_TRUE(silent.listen(QHostAddress("127.0.0.2"), quint16(database.connection.port)));
    silence(silent.socketDescriptor());
    settings().setValue(UserSettings::connectionTimeoutSeconds, 12);
    database.connection.host = "127.0.0.2,127.0.0.1";
    EXPECT_EQ(wait(connectedEngine(database)->execute("SELECT 1")).rowCount, 1);

    // One that answers and refuses is the right one.
    database.password = "wrong";
    // The refusing address now comes first; going on to the silent one could end in a timeout and
    // hide the reason.
    database.connection.host = "127.0.0.1,127.0.0.2";
    EXPECT_THAT(failureOf([&] { connectedEngine(database); }).toStdString(), HasSubstr("password authentication"));
}

// Real shells, in which real clients log in to real servers.

#include "terminal/TerminalCoordinator.h"

#include "TerminalText.h"
#include "model/NotificationNames.h"
#include "platform/files/Files.h"
#include "support/ContainerEngine.h"
#include "support/MariaDBServer.h"
#include "support/PostgreSQLServer.h"
#include "support/Processes.h"
#include "terminal/TerminalPane.h"

#include <QMenu>
#include <QPointer>
#include <QRegularExpression>
#include <QTcpServer>
#include <QTcpSocket>
#include <csignal>

using namespace std::chrono_literals;
using namespace Qt::StringLiterals;
using ContainerEngine::docker;
using testing::HasSubstr;

namespace {

class Terminals : public testing::Test {
protected:
    Terminals() { qputenv("SHELL", "/bin/bash"); }
    ~Terminals() override { wait(coordinator->terminateAll(100ms)); }

    QWidget *view() { return coordinator->session(id)->view(); }

    void show(const QUuid &session)
    {
        id = session;
        view()->resize(1600, 600);
        view()->show();
    }
    void open(const std::optional<TerminalLogin> &login = {}) { show(coordinator->createSession(login)); }
    void open(CliPreset client, const TerminalLogin &login)
    {
        show(coordinator->createClient(client, login.connection,
                                       [login] { return asTask(QtFuture::makeReadyFuture(login)); }));
    }

    void type(const QString &line)
    {
        QTest::keyClicks(view(), line);
        QTest::keyClick(view(), Qt::Key_Return);
    }

    /// Waits until the terminal shows the pattern, and gives its first group.
    QString shown(const QString &pattern)
    {
        QRegularExpressionMatch match;
        const auto text = [this] { return terminalText(*coordinator->session(id)); };
        if (!eventually([&] { return (match = QRegularExpression(pattern).match(text())).hasMatch(); }))
            throw Error(pattern + " is not in:\n" + text());
        return match.captured(1);
    }

    /// The user whom the server knows, or the client's complaint.
    QString logInToMariaDB(const TerminalLogin &login)
    {
        open(CliPreset::mysql, login);
        if (const QString failure = shown(R"((ERROR.*)\n|\[)" + login.connection.database + "\\]>"); !failure.isEmpty())
            return failure;
        type("SELECT concat('I am ', current_user()) AS '';");
        return shown(R"(I am (\w+)@)");
    }

    static void writeProgram(const QString &path, const QByteArray &script)
    {
        writeFileAtomically(path, "#!/bin/sh\n" + script + '\n');
        QFile::setPermissions(path, QFile::permissions(path) | QFile::ExeOwner);
    }

    std::optional<TerminalCoordinator> coordinator { std::in_place };
    QUuid id;
};

}

TEST_F(Terminals, AShellStartsAtHomeWithLittleOfTheProgramsEnvironment)
{
    qputenv("LC_PAPER", "C");
    qputenv("SSH_AUTH_SOCK", "/run/agent");
    qputenv("PGSERVICE", "elsewhere");
    open(TerminalLogin { { .type = DatabaseType::sqlite, .filePath = "/data/a b.db" } });
    qunsetenv("PGSERVICE");
    type(
        R"(shopt -q login_shell && echo "<$PWD|$HOME|$TERM|$LC_PAPER|$SSH_AUTH_SOCK|$PGSERVICE|$BRINDLE_SQLITE_FILE>")");
    EXPECT_EQ(shown("<(/.*)>"), QString("%1|%1|xterm-256color|C|/run/agent||/data/a b.db").arg(QDir::homePath()));

    QObject owner;
    std::optional<TerminalExitInfo> ended;
    notifications().observe(brindleTerminalSessionDidTerminate, &owner,
                            [&ended](const TerminalExitInfo &info) { ended = info; });
    type("exit 1");
    ASSERT_TRUE(eventually([&ended] { return ended.has_value(); }));
    EXPECT_EQ(ended->sessionID, id);
    EXPECT_EQ(ended->exitCode, 256);
}

TEST_F(Terminals, ClosingOneEndsItsProgramsAndNoOthers)
{
    const auto startStubborn = [this] {
        open();
        type("trap '' TERM HUP; set +m; sh -c 'echo shell $PPID job $$ .; exec sleep 600'");
        return shown(R"(shell (\d+ job \d+) \.)").split(" job ");
    };
    const auto areGone = [](const QStringList &pids) { return std::ranges::all_of(pids, isProcessGone); };
    const QStringList other = startStubborn(), slow = startStubborn();
    const QUuid slowID = id;
    const QStringList closed = startStubborn();

    wait(coordinator->closeSession(id, 100ms));
    EXPECT_TRUE(eventually([&] { return areGone(closed); }));
    EXPECT_FALSE(coordinator->session(id));
    EXPECT_FALSE(std::ranges::any_of(other + slow, isProcessGone));

    launch(coordinator->closeSession(slowID, 1s));
    wait(coordinator->terminateAll(100ms));
    EXPECT_TRUE(areGone({ other.first(), slow.first() })) << "quitting waits for one that is being closed, too";
    EXPECT_TRUE(eventually([&] { return areGone(other + slow); }));
}

TEST_F(Terminals, ClosingOneEndsTheShellsJobsButForThoseThatTheUserHasDisowned)
{
    open();
    type("sh -c 'echo running $$ .; exec sleep 600' & sh -c 'echo stopped $$ .; kill -STOP $$' &");
    type("sh -c 'echo disowned $$ .; exec sleep 600' & disown $!");
    type("nohup sh -c 'echo spared $$ . >/dev/tty; exec sleep 600' &");
    const auto job = [this](const QString &name) { return shown(name + R"( (\d+) \.)"); };
    QStringList ended { job("running"), job("stopped") };
    const QStringList left { job("disowned"), job("spared") };
    type("sh -c 'echo foreground $$ .; exec sleep 600'");
    ended << job("foreground");
    wait(coordinator->closeSession(id, 60s));
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(ended, isProcessGone); }));
    for (const QString &pid : left) {
        EXPECT_FALSE(isProcessGone(pid));
        kill(pid.toInt(), SIGKILL);
    }
}

/// What the start files say of servers counts for nothing, and neither their questions nor tmux get a key.
TEST_F(Terminals, PsqlStartsInPlaceOfAShellAndGetsAllThatIsTyped)
{
    const auto [connection, password] = PostgreSQLServer::createDatabase();
    const QString startFile = QDir::homePath() + "/.profile";
    const auto removal = qScopeGuard([&startFile] { QFile::remove(startFile); });
    writeFileAtomically(
        startFile,
        "[ -n \"$TMUX\" ] || exec tmux\nsleep 1; read answer; echo \"answer <$answer>\"\n"
        "export PGHOSTADDR=127.0.0.9 PGPORT=1 PGUSER=other PGPASSWORD=wrong PGSERVICE=missing KEPT=too\n"
        "[ $SHELL = /bin/dash ] || exec dash\n");
    for (const char *shell : { "/bin/bash", "/bin/dash" }) {
        SCOPED_TRACE(shell);
        qputenv("SHELL", shell);
        open(CliPreset::psql, { connection, password });
        type("SELECT 6 * 7 AS product;");
        shown("answer <>");
        shown("=# SELECT 6 \\* 7(.|\n)*\\b42\n");
        type("\\! echo \"<$KEPT|$TMUX|$(tty)>\"");
        shown("<too\\|\\|/dev/pts/\\d+>"); // tmux takes no other name
        type("\\q");
        shown("Process exited: code 0 — ⏎ to restart");
        QTest::keyClick(view(), Qt::Key_Return);
        shown("restart\\](.|\n)*" + connection.database + "=#");
    }
}

TEST_F(Terminals, CtrlZCostsNoTransactionInMariaDBsClient)
{
    auto [connection, password] = MariaDBServer::createDatabase();
    for (const SSLMode mode : { SSLMode::prefer, SSLMode::disable }) {
        connection.sslMode = mode;
        open(CliPreset::mysql, { connection, password });
        type("BEGIN; SELECT 6 * 7;");
        shown("\\b42\\b");
        QTest::keyClick(view(), Qt::Key_Z, Qt::ControlModifier);
        type("SELECT @@in_transaction + 70;");
        shown("\\b71\\b");
        type("\\q");
        shown("Process exited: code 0 ");
    }
}

TEST_F(Terminals, AClientIsFoundWhereOnlyShellsWithAPromptLook)
{
    QDir::home().mkdir("clients");
    const QString startFile = QDir::homePath() + "/.bashrc";
    const auto removal = qScopeGuard([&startFile] { QFile::remove(startFile); });
    writeFileAtomically(startFile, "PATH=$PATH:~/clients; echo ready\n");
    writeProgram(QDir::homePath() + "/clients/mongosh", R"(tr '\0' ' ' < /proc/$$/cmdline; env; cat "$3")");
    const Connection connection { .type = DatabaseType::mongodb, .host = "db.test", .port = 1, .user = "ann" };
    open(CliPreset::mongosh, { connection, "it's" });
    shown(R"(db = connect\("mongodb://ann:it%27s@db.test:1"\))");
    EXPECT_EQ(terminalText(view()).count("it%27s"), 1) << "neither among its arguments nor its variables";
}

TEST_F(Terminals, PostgreSQLsClientsLogInAndWhatOutlivesTheTerminalKnowsNoPassword)
{
    TestDatabase database = PostgreSQLServer::createDatabase("CREATE ROLE \"a:b\" LOGIN PASSWORD 'open:\\\" *'");
    TerminalLogin login { database.connection, "open:\\\" *" };
    login.connection.user = "a:b";
    const QString socket = PostgreSQLServer::query(database, "SHOW unix_socket_directories");
    for (const QString &host : { QString("localhost"), QString("127.0.0.1"), socket }) {
        SCOPED_TRACE(host.toStdString());
        login.connection.host = host;
        open(login);
        type("pg_dump --no-password | grep -c '^-- PostgreSQL database dump'");
        shown("\n2\n");
        type("psql -w");
        shown(login.connection.database + "=>");
        type("\\! env"); // tmux, too, would keep these
        const QString passwords = shown("PGPASSFILE=(.*)\n");
        EXPECT_FALSE(terminalText(view()).contains("open:"));
        EXPECT_EQ(QFile::permissions(passwords).toInt() & 0x77, 0);
        wait(coordinator->closeSession(id, 100ms));
        EXPECT_FALSE(QFile::exists(passwords));
    }
}

TEST_F(Terminals, PsqlTrustsTheAuthoritiesThatTheProgramTrusts)
{
    auto [connection, password] = PostgreSQLServer::startWithTLS(Certificates::Kind::good);
    connection.sslMode = SSLMode::verifyCa;
    open(TerminalLogin { connection, password });
    type("psql");
    shown("certificate verify failed"); // by the system's list, not for want of one

    qputenv("PGSSLROOTCERT", Certificates::authority().toUtf8());
    open(TerminalLogin { connection, password });
    qunsetenv("PGSSLROOTCERT");
    type("psql");
    shown("postgres=#");
}

TEST_F(Terminals, MariaDBsClientLogsInWithEveryOddPassword)
{
    TestDatabase database = MariaDBServer::createDatabase();
    TerminalLogin login { database.connection };
    login.connection.host = "localhost";        // which must not be taken for a socket
    login.connection.sslMode = SSLMode::prefer; // and the server has no TLS
    login.connection.user = database.connection.database;
    const QString startFile = QDir::homePath() + "/.profile";
    const auto removal = qScopeGuard([&startFile] { QFile::remove(startFile); });
    writeFileAtomically(startFile, "export MYSQL_PWD=other\n");
    for (const QString password :
         { "", "two words", " both ends ", "qu\"ote", "it's", "back\\slash\\", "\\n\\s\\\"", "#hash;", "a\"#b",
           "$HOME `id` !!", "ü漢😀", "tab\t", "return\r", "x\npager=false\n" }) {
        const QString literal = QString(password).replace('\\', "\\\\").replace('\'', "''");
        MariaDBServer::query(
            database,
            QString("DROP USER IF EXISTS %1; CREATE USER %1 IDENTIFIED BY '%2'; GRANT SELECT ON %1.* TO %1")
                .arg(login.connection.user, literal));
        login.password = password;
        EXPECT_EQ(logInToMariaDB(login), login.connection.user) << password;
        wait(coordinator->closeSession(id, 100ms));
    }
}

TEST_F(Terminals, MariaDBsClientTakesTheTunnelAndChecksTheCertificate)
{
    const auto [connection, password] = MariaDBServer::createDatabaseWithTLS(Certificates::Kind::untrusted);
    TerminalLogin tunnelled { connection, password, quint16(connection.port) };
    tunnelled.connection.host = "database.test";
    tunnelled.connection.port = 1;
    EXPECT_EQ(logInToMariaDB(tunnelled), "tester");

    const auto logIn = [&](TerminalLogin login, SSLMode mode) {
        login.connection.sslMode = mode;
        return logInToMariaDB(login).toStdString();
    };
    using enum SSLMode;
    const TerminalLogin direct { connection, password };
    EXPECT_EQ(logIn(direct, disable), "tester");
    for (const SSLMode mode : { prefer, require, verifyCa, verifyFull }) {
        EXPECT_THAT(logIn(direct, mode), HasSubstr("certificate")) << rawValue(mode);
        shown("SSL_CERT_FILE");
    }
    EXPECT_THAT(logIn(tunnelled, verifyFull), HasSubstr("certificate"));

    qputenv("SSL_CERT_FILE", Certificates::certificate(Certificates::Kind::untrusted).toUtf8());
    for (const SSLMode mode : { prefer, require, verifyCa, verifyFull })
        EXPECT_EQ(logIn(direct, mode), "tester") << rawValue(mode);
    EXPECT_EQ(logIn(tunnelled, verifyFull), "tester");
    qunsetenv("SSL_CERT_FILE");
}

TEST_F(Terminals, MariaDBsClientDoesNotGoOnInANewSessionOnceItsTunnelHasBroken)
{
    auto [connection, password] = MariaDBServer::createDatabase();
    connection.sshConfig = SSHConfig();
    open(CliPreset::mysql, { connection, password, quint16(connection.port) });
    for (const char *statement : { "KILL connection_id();", "SELECT 1;", "SELECT 2;" })
        type(statement);
    shown("gone away\nMariaDB");
}

TEST_F(Terminals, MariaDBsClientGivesAServerWithoutTLSNoPassword)
{
    const auto packet
        = [](char place, const QByteArray &payload) { return char(payload.size()) + "\0\0"_ba + place + payload; };
    QByteArray method, heard;
    QTcpServer stranger;
    ASSERT_TRUE(stranger.listen(QHostAddress::LocalHost));
    QObject::connect(&stranger, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = stranger.nextPendingConnection();
        client->write(packet(0,
                             "\n8.0.0\0\1\0\0\0saltsalt\0\xff\xf7\x2d\2\0\x0f\0\x15"_ba + QByteArray(10, '\0')
                                 + "saltsaltsalt\0"_ba + method + '\0'));
        QObject::connect(client, &QTcpSocket::readyRead, [&, client, isFirst = true]() mutable {
            heard += client->readAll();
            // A report of progress comes before the question, and what it says does not matter.
            if (std::exchange(isFirst, false))
                client->write(packet(2, "\xff\xff\xff\1\1\1\0\0\0\1x"_ba)
                              + packet(3, "\xfe" + method + "\0saltsaltsaltsaltsalt\0"_ba));
            else
                client->close();
        });
    });
    const Connection connection {
        .type = DatabaseType::mysql, .host = "127.0.0.1", .port = stranger.serverPort(), .user = "ann"
    };
    for (const QByteArray &name :
         { "mysql_clear_password"_ba, "mysql_clear_password\0x"_ba, "dialog"_ba, "sha256_password"_ba }) {
        SCOPED_TRACE(name.toStdString());
        method = name;
        open(CliPreset::mysql, { .connection = connection, .password = "open sesame", .mayBeOverheard = true });
        shown("ERROR(.|\n)*the server has no TLS");
        EXPECT_THAT(heard.toStdString(), AllOf(HasSubstr("ann"), Not(HasSubstr("open sesame"))));
    }
}

TEST_F(Terminals, ClientsRunInTheContainerAndLeaveNothingThere)
{
    SKIP_WITHOUT_CONTAINERS();
    const int port = TestRun::freePort();
    docker({ "run", "--detach", "--name", "shop", "--publish", QString("127.0.0.1:%1:5432").arg(port), "--env",
             "POSTGRES_USER=ann", "--env", "POSTGRES_PASSWORD=secret", "--env", "POSTGRES_DB=shop",
             ContainerEngine::image() });
    // The image has PostgreSQL only: the other clients print what they are given.
    const QString standIn = QDir::homePath() + "/client";
    for (const auto &[name, script] : { std::pair<QString, QByteArray> { "mysql", R"(cat "${1#--defaults-file=}")" },
                                        { "mongosh", R"(cat "$3")" } }) {
        writeProgram(standIn, script);
        docker({ "cp", standIn, "shop:/usr/bin/" + name });
    }
    ASSERT_TRUE(eventually([] {
        return failureOf([] { docker({ "exec", "shop", "psql", "-U", "ann", "-c", "SELECT 1", "shop" }); }).isEmpty();
    }));
    const auto run = [&](CliPreset client, DatabaseType type) {
        const Connection connection {
            .type = type, .host = "db.test", .port = port, .user = "ann", .database = "shop", .dockerContainer = "shop"
        };
        open(client, { connection, "secret", 5432 });
    };

    run(CliPreset::psql, DatabaseType::postgresql);
    shown("shop=#");
    type(R"(\c shop ann 127.0.0.1)"); // this way in asks for the password
    shown(R"(connected to database "shop" as user "ann" on host)");
    const QUuid closed = id;
    run(CliPreset::psql, DatabaseType::postgresql);
    shown("shop=#");
    const auto clientCount
        = [] { return docker({ "exec", "shop", "sh", "-c", "cat /proc/[0-9]*/comm; :" }).count("psql"); };
    ASSERT_EQ(clientCount(), 2);
    wait(coordinator->closeSession(closed, 100ms)); // which `docker` ignores
    EXPECT_TRUE(eventually([&] { return clientCount() == 1; }));

    run(CliPreset::mysql, DatabaseType::mysql);
    shown(R"(password="secret"\s+host="127.0.0.1"\s+port=5432\s)");
    run(CliPreset::mongosh, DatabaseType::mongodb);
    shown("connect\\(\"mongodb://ann:secret@127.0.0.1:5432/shop\"");
    wait(coordinator->terminateAll(100ms));
    EXPECT_TRUE(eventually([&] { return clientCount() == 0; }));
}

TEST_F(Terminals, AChoiceInTheMenuMayTakeItsOwnTerminalAway)
{
    TerminalPane pane(*coordinator, TerminalPane::Place::tab);
    ASSERT_TRUE(pane.attach(coordinator->createSession()));
    notifications().observe(brindleTerminalRunCommand, &pane, [&pane] { pane.detachCurrent(); });
    const QPointer menu(pane.findChild<QMenu *>());
    menu->actions().first()->trigger();
    EXPECT_FALSE(pane.attachedSessionID());
    EXPECT_TRUE(menu) << "it is still busy with the choice";
}

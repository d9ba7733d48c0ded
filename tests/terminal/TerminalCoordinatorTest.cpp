// Real shells, in which real clients log in to real servers.

#include "terminal/TerminalCoordinator.h"

#include "TerminalText.h"
#include "model/NotificationNames.h"
#include "platform/files/Files.h"
#include "support/ContainerEngine.h"
#include "support/MariaDBServer.h"
#include "support/OwnTemporaryFolder.h"
#include "support/PostgreSQLServer.h"
#include "support/Processes.h"

#include <QRegularExpression>
#include <QTcpServer>
#include <QTcpSocket>
#include <csignal>

using namespace std::chrono_literals;
using ContainerEngine::docker;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class Terminals : public testing::Test {
protected:
    Terminals() { qputenv("SHELL", "/bin/bash"); }
    ~Terminals() override { wait(coordinator->terminateAll(100ms)); }

    void open(const std::optional<TerminalLogin> &login = {})
    {
        id = coordinator->createSession(login);
        coordinator->session(id)->view()->resize(1600, 600);
        coordinator->session(id)->view()->show();
    }
    void type(const QString &line) { coordinator->session(id)->sendLine(line); }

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
        open(login);
        wait(coordinator->runPreset(CliPreset::mysql, id, login.password, login.loopbackPort));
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

TEST_F(Terminals, PsqlLogsInAndNeverRunsTheLineThatStandsAtThePrompt)
{
    const auto [connection, password] = PostgreSQLServer::createDatabase();
    const QString socket = QDir::homePath() + "/tmux";
    const auto endTmux = qScopeGuard([&] { QProcess::execute("tmux", { "-S", socket, "kill-server" }); });
    for (const auto &[shell, lastKey] : { std::pair<QString, Qt::Key> { "bash -o emacs", Qt::Key_Left },
                                          { "bash -o vi", Qt::Key_Space },
                                          { "bash -o vi", Qt::Key_Escape },
                                          { "tmux -f /dev/null -S " + socket + " new bash -o vi", Qt::Key_Escape } }) {
        SCOPED_TRACE(shell.toStdString() + " " + std::to_string(lastKey));
        open(TerminalLogin { connection, password });
        type("PS1='outer> '");
        shown("\nouter>");
        type("export PS1='ready> '; " + shell + " --norc");
        shown("(\n|^)ready>");
        coordinator->session(id)->view()->setFocus();
        QTest::keyClicks(coordinator->session(id)->view(), "touch ~/half");
        QTest::keyClick(coordinator->session(id)->view(), lastKey);
        shown("touch ~/half");
        wait(coordinator->runPreset(CliPreset::psql, id, password));
        EXPECT_EQ(shown(R"((\w+)=#)"), connection.database);
        EXPECT_THAT(QDir::home().entryList({ "half*", "psql*" }), IsEmpty());
    }
}

TEST_F(Terminals, PsqlLogsInAtAnEmptyPromptThatTakesNoNoticeOfCtrlC)
{
    const auto [connection, password] = PostgreSQLServer::createDatabase();
    for (const QString &drop : { "echo", ":" }) { // onto the next line as fish 3 does, or in place as fish 4
        SCOPED_TRACE(drop.toStdString());
        open(TerminalLogin { connection, password });
        type("stty intr ^X; PS1='ready> '; bind -x '\"\\C-c\": [ -z \"$READLINE_LINE\" ] || { " + drop
             + "; READLINE_LINE=; READLINE_POINT=0; }'");
        shown("\nready>");
        wait(coordinator->runPreset(CliPreset::psql, id, password));
        EXPECT_EQ(shown(R"((\w+)=#)"), connection.database);
    }
}

TEST_F(Terminals, PsqlReachesItsOwnConnectionWhateverTheShellsVariablesSay)
{
    const auto [connection, password] = PostgreSQLServer::createDatabase();
    open(TerminalLogin { connection, password });
    type("export PGHOSTADDR=127.0.0.9 PGPORT=1 PGUSER=other PGDATABASE=postgres PGPASSWORD=wrong PGSERVICE=missing");
    wait(coordinator->runPreset(CliPreset::psql, id, password));
    EXPECT_EQ(shown(R"((\w+)=#)"), connection.database);
}

TEST_F(Terminals, AShellThatAsksSomethingOrRunsALoopCountsAsAProgram)
{
    open();
    const auto program = [this] { return coordinator->session(id)->programInForeground(); };
    type("PS1='ready> '");
    shown("\nready>");
    EXPECT_TRUE(eventually([&] { return !program(); }));
    for (const QString &line :
         { "read -p 'Delete all? ' answer; touch ~/deleted", "read -n 1 -p 'Delete all? ' answer; touch ~/deleted",
           "echo busy; while :; do :; done" }) {
        type(line);
        shown("\n(Delete all|busy)");
        EXPECT_EQ(program(), "bash");
        wait(coordinator->runPreset(CliPreset::redisCli, id)); // as when the user agrees to end it
        shown("bash: redis-cli: ");
        type("clear");
        shown(R"(\Aready>\s*\z)");
    }
    EXPECT_THAT(QDir::home().entryList({ "deleted" }), IsEmpty());
}

TEST_F(Terminals, AClientDoesNotAnswerWhatTheStartFilesAsk)
{
    const QString startFile = QDir::homePath() + "/.bash_profile";
    const auto removal = qScopeGuard([&startFile] { QFile::remove(startFile); });
    writeFileAtomically(startFile, "sleep 1; read -t 1 -p 'Update? ' answer; echo \"<$answer>\"\n");
    open();
    wait(coordinator->runPreset(CliPreset::redisCli, id));
    EXPECT_EQ(shown("<(.*)>"), "");
    shown("bash: redis-cli: ");
}

TEST_F(Terminals, WhatIsTypedWhileTheShellStartsIsForTheClientButForItsQuestions)
{
    const QString startFile = QDir::homePath() + "/.bash_profile";
    const auto removal = qScopeGuard([&startFile] { QFile::remove(startFile); });
    writeFileAtomically(startFile,
                        "set -m; printf 'Loading… '; sleep 1.5; clear; read -p 'Update? ' answer; echo \"<$answer>\"; "
                        "sleep 1.5; PS1='ready> '\n");
    const auto [connection, password] = PostgreSQLServer::createDatabase();
    open(TerminalLogin { connection, password });
    QWidget *view = coordinator->session(id)->view();
    view->setFocus();
    std::shared_ptr<void> held = coordinator->session(id)->holdKeys();
    QCoro::Task<> preset = coordinator->runPreset(CliPreset::psql, id, password);
    shown("Loading");
    QTest::keyClicks(view, "SELECT 6 * ");
    shown(R"(\AUpdate\?\s*\z)");
    QTest::keyClicks(view, "no\r");
    EXPECT_EQ(shown("<(.*)>"), "no");
    QTest::keyClicks(view, "7;\r");
    wait(std::move(preset));
    wait(coordinator->session(id)->handKeysToClient(std::move(held)));
    shown(R"((?s)\nready> sh .*=# SELECT 6 \* 7;.*\b42\n)");
}

TEST_F(Terminals, WhatIsTypedForAClientThatNeverComesRunsInNoShell)
{
    const Connection unreachable { .host = "127.0.0.1", .port = 1 };
    for (const auto preset : { std::optional(CliPreset::psql), std::optional(CliPreset::redisCli), {} }) {
        SCOPED_TRACE(preset ? rawValue(*preset).toStdString() : "refused");
        open(TerminalLogin { unreachable });
        type("PS1='ready> '");
        shown("\nready>");
        TerminalSession *session = coordinator->session(id);
        session->view()->setFocus();
        std::shared_ptr<void> held = session->holdKeys();
        const bool isTypedAhead = preset != CliPreset::redisCli;
        if (isTypedAhead)
            QTest::keyClicks(session->view(), "DELETE FROM film WHERE id > 5;\rDELETE FROM film ");
        if (preset) {
            wait(coordinator->runPreset(*preset, id));
            launch(session->handKeysToClient(std::move(held)));
        }
        held.reset();
        if (!isTypedAhead) {
            shown("redis-cli: command not found");
            QTest::qWait(300);
        }
        QTest::keyClicks(session->view(), "WHERE id > 6;\r", Qt::NoModifier, 100);
        QTest::qWait(1500);
        QTest::keyClicks(session->view(), "echo $((6 * 7))\r");
        shown("\n42\n");
        EXPECT_THAT(terminalText(*session).toStdString(), Not(HasSubstr("id >")));
        EXPECT_THAT(QDir::home().entryList({ "5*", "6*" }), IsEmpty());
    }
}

TEST_F(Terminals, NothingIsTypedAfterALineThatTheShellKeeps)
{
    for (const QString &habit : { "trap '' INT", "stty intr ^X", "stty intr ^X; set -o vi" }) {
        SCOPED_TRACE(habit.toStdString());
        open({});
        type("PS1='ready> '; " + habit);
        shown("\nready>");
        QTest::keyClicks(coordinator->session(id)->view(), "touch ~/half");
        shown("touch ~/half");
        EXPECT_THROW(wait(coordinator->runPreset(CliPreset::psql, id, {})), Error);
        EXPECT_FALSE(terminalText(*coordinator->session(id)).contains("psql"));
        EXPECT_THAT(QDir::home().entryList({ "half*" }), IsEmpty());
    }
}

TEST_F(Terminals, WhileItsTunnelIsClosedPsqlReachesNoServer)
{
    auto [connection, password] = PostgreSQLServer::createDatabase();
    connection.sshConfig = SSHConfig { .host = "gateway.test" };
    open(TerminalLogin { connection, password });
    type("psql");
    shown("psql: .*ssh-tunnel-was-not-open");
    EXPECT_TRUE(eventually([this] { return !coordinator->session(id)->programInForeground(); }));
    wait(coordinator->runPreset(CliPreset::psql, id, password, quint16(connection.port)));
    EXPECT_EQ(shown(R"((\w+)=#)"), connection.database);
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
    const OwnTemporaryFolder temporary;
    TerminalLogin login { database.connection };
    login.connection.host = "localhost";        // which must not be taken for a socket
    login.connection.sslMode = SSLMode::prefer; // and the server has no TLS
    login.connection.user = database.connection.database;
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
        ASSERT_EQ(temporary.files().size(), 1);
        EXPECT_EQ(temporary.files().first().permissions().toInt() & 0x7077, 0x6000) << "0600";
        wait(coordinator->closeSession(id, 100ms));
        EXPECT_THAT(temporary.files(), IsEmpty());
    }
}

TEST_F(Terminals, MariaDBsClientTakesTheTunnelAndChecksTheCertificate)
{
    const auto [connection, password] = MariaDBServer::createDatabaseWithTLS(Certificates::Kind::untrusted);
    const OwnTemporaryFolder temporary;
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
    for (const SSLMode mode : { prefer, require, verifyCa, verifyFull })
        EXPECT_THAT(logIn(direct, mode), HasSubstr("certificate")) << rawValue(mode);
    EXPECT_THAT(logIn(tunnelled, verifyFull), HasSubstr("certificate"));

    qputenv("SSL_CERT_FILE", Certificates::certificate(Certificates::Kind::untrusted).toUtf8());
    for (const SSLMode mode : { prefer, require, verifyCa, verifyFull })
        EXPECT_EQ(logIn(direct, mode), "tester") << rawValue(mode);
    EXPECT_EQ(logIn(tunnelled, verifyFull), "tester");
    qunsetenv("SSL_CERT_FILE");
}

TEST_F(Terminals, ThePasswordFileGoesByItself)
{
    const OwnTemporaryFolder temporary;
    coordinator.emplace(nullptr, 200ms);
    open(TerminalLogin { { .type = DatabaseType::mysql, .host = "127.0.0.1", .port = 1 } });
    launch(coordinator->runPreset(CliPreset::mysql, id, "secret"));
    EXPECT_EQ(temporary.files().size(), 1);
    EXPECT_TRUE(eventually([&temporary] { return temporary.files().isEmpty(); }));
}

TEST_F(Terminals, MongoshFollowsATunnelThatHasMoved)
{
    const OwnTemporaryFolder temporary;
    writeProgram(QDir::homePath() + "/mongosh", R"(echo "given <$*>")");
    open(TerminalLogin { { .type = DatabaseType::mongodb, .host = "db.test", .user = "ann" }, "it's", 4000 });
    type("PATH=~:$PATH; export BRINDLE_MONGO_URI=elsewhere; echo taken $?");
    shown("taken 0");
    for (const quint16 port : { 4000, 4001 }) {
        wait(coordinator->runPreset(CliPreset::mongosh, id, "it's", port));
        shown("given <mongodb://ann:it%27s@127.0.0.1:" + QString::number(port) + '>');
    }
}

/// A bare client would log in to whatever the user's start files and its own settings name.
TEST_F(Terminals, NoClientIsTypedWhereItsLoginCannotBePutInPlace)
{
    const OwnTemporaryFolder temporary;
    const auto failure = [&](CliPreset preset, const Connection &connection) {
        open(TerminalLogin { connection });
        const QString reason = failureOf([&] { wait(coordinator->runPreset(preset, id, "secret")); });
        EXPECT_THAT(terminalText(*coordinator->session(id)).toStdString(),
                    Not(HasSubstr(rawValue(preset).toStdString())));
        EXPECT_THAT(temporary.files(), IsEmpty());
        return reason.toStdString();
    };
    EXPECT_EQ(failure(CliPreset::mysql, { .type = DatabaseType::mysql, .dockerContainer = "out-of-reach" }),
              "Docker could not copy the login into the container “out-of-reach”.");
    qputenv("TMPDIR", "/proc");
    EXPECT_THAT(failure(CliPreset::mysql, { .type = DatabaseType::mysql }),
                HasSubstr("Could not write /proc/brindle-mysql-"));
    EXPECT_THAT(failure(CliPreset::psql, {}), HasSubstr("Could not write /proc/brindle-psql-"));
}

TEST_F(Terminals, ADockerThatHangsHoldsUpNeitherTheWindowNorQuitting)
{
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const QByteArray engine = qgetenv("DOCKER_HOST");
    qputenv("DOCKER_HOST", "tcp://127.0.0.1:" + QByteArray::number(silent.serverPort()));
    const OwnTemporaryFolder temporary;
    open(TerminalLogin { { .type = DatabaseType::mysql, .dockerContainer = "db" } });
    QCoro::Task<> preset = coordinator->runPreset(CliPreset::mysql, id, "secret");
    qputenv("DOCKER_HOST", engine);
    ASSERT_TRUE(eventually([&silent] { return silent.hasPendingConnections(); }));
    EXPECT_FALSE(preset.isReady());

    wait(coordinator->terminateAll(100ms));
    EXPECT_TRUE(eventually([&preset] { return preset.isReady(); }, 10'000));
    EXPECT_THAT(temporary.files(), IsEmpty());
}

/// Takes every file, and knows no container.
static void answerDocker(QTcpSocket *client)
{
    const auto answer = [client, request = QByteArray()]() mutable {
        request += client->readAll();
        const bool isFile = request.startsWith("PUT");
        if (!request.endsWith(isFile ? "\r\n0\r\n\r\n" : "\r\n\r\n"))
            return;
        client->write(isFile ? "HTTP/1.1 200 OK\r\n" : "HTTP/1.1 404 Not Found\r\n");
        client->write("Connection: close\r\nContent-Length: 0\r\n\r\n");
        client->disconnectFromHost();
    };
    QObject::connect(client, &QTcpSocket::readyRead, client, answer);
    emit client->readyRead();
}

TEST_F(Terminals, NothingIsTypedIntoAProgramThatTheUserHasStartedMeanwhile)
{
    QTcpServer slow;
    ASSERT_TRUE(slow.listen(QHostAddress::LocalHost));
    const QByteArray engine = qgetenv("DOCKER_HOST");
    qputenv("DOCKER_HOST", "tcp://127.0.0.1:" + QByteArray::number(slow.serverPort()));
    const OwnTemporaryFolder temporary;
    open(TerminalLogin { { .type = DatabaseType::mysql, .dockerContainer = "db" } });
    QCoro::Task<> preset = coordinator->runPreset(CliPreset::mysql, id, "secret");
    ASSERT_TRUE(eventually([&slow] { return slow.hasPendingConnections(); }));

    const QString notes = QDir::homePath() + "/notes";
    type("cat > " + notes);
    ASSERT_TRUE(eventually([&notes] { return QFile::exists(notes); }));
    const auto answerAll = [&slow] {
        while (QTcpSocket *client = slow.nextPendingConnection())
            answerDocker(client);
    };
    QObject::connect(&slow, &QTcpServer::newConnection, &slow, answerAll);
    answerAll();
    EXPECT_THAT(failureOf([&preset] { wait(std::move(preset)); }).toStdString(), HasSubstr("“cat”"));
    qputenv("DOCKER_HOST", engine);
    type("mine");
    EXPECT_TRUE(eventually([&notes] { return readFile(notes) == "mine\n"; })) << readFile(notes)->toStdString();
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
                                        { "mongosh", R"(echo "given <$*>")" } }) {
        writeProgram(standIn, script);
        docker({ "cp", standIn, "shop:/usr/bin/" + name });
    }
    ASSERT_TRUE(eventually([] {
        return failureOf([] { docker({ "exec", "shop", "psql", "-U", "ann", "-c", "SELECT 1", "shop" }); }).isEmpty();
    }));
    const OwnTemporaryFolder temporary;
    const auto run = [&](CliPreset preset, DatabaseType type) {
        const Connection connection {
            .type = type, .host = "db.test", .port = port, .user = "ann", .database = "shop", .dockerContainer = "shop"
        };
        open(TerminalLogin { connection, "secret" });
        wait(coordinator->runPreset(preset, id, "secret"));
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
    wait(coordinator->closeSession(closed, 100ms));
    EXPECT_TRUE(eventually([&] { return clientCount() == 1; }));

    run(CliPreset::mysql, DatabaseType::mysql);
    shown(R"(password="secret"\s+host="127.0.0.1"\s+port=5432\s)");
    run(CliPreset::mongosh, DatabaseType::mongodb);
    shown("given <mongodb://ann:secret@127.0.0.1:5432/shop>");

    const auto copies = [] { return docker({ "exec", "shop", "sh", "-c", "echo /tmp/bn-*" }); };
    EXPECT_EQ(copies().split(' ').size(), 2);
    wait(coordinator->terminateAll(100ms));
    EXPECT_EQ(copies(), "/tmp/bn-*");
    EXPECT_TRUE(eventually([&] { return clientCount() == 0; }));
    EXPECT_THAT(temporary.files(), IsEmpty());
}

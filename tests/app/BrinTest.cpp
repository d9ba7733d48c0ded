// The built `brin`, with the built Brindle that it starts.

#include "platform/files/Files.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "support/Testing.h"
#include "wire/SocketCall.h"
#include "wire/SocketPath.h"

#include <QDir>
#include <QProcess>
#include <csignal>
#include <fcntl.h>
#include <sys/socket.h>

using testing::HasSubstr;

namespace {

/// 0 when none answers.
pid_t runningBrindle()
{
    ucred peer {};
    socklen_t size = sizeof peer;
    if (const auto call = SocketCall::connect())
        getsockopt(call->descriptor(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
    return peer.pid;
}

class Brin : public testing::Test {
protected:
    void SetUp() override
    {
        KeyRing::use();
        environment = QProcessEnvironment::systemEnvironment();
        ASSERT_TRUE(QFile::link(TestRun::buildFolder() + "/brin", link));
    }

    void TearDown() override
    {
        if (const pid_t process = runningBrindle()) {
            kill(process, SIGTERM);
            EXPECT_TRUE(eventually([] { return !QFile::exists(socketPath()); }));
        }
    }

    /// "CODE: OUTPUT", run in the project. With `typed` its input is a terminal.
    std::string brin(const QStringList &arguments, const QByteArray &typed = {})
    {
        const FileDescriptor terminal(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
        unlockpt(terminal.get());
        QProcess process;
        process.setStandardInputFile(typed.isEmpty() ? QProcess::nullDevice() : ptsname(terminal.get()));
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.setProcessEnvironment(environment);
        process.setWorkingDirectory(project);
        process.start(link, arguments);
        EXPECT_EQ(write(terminal.get(), typed.data(), size_t(typed.size())), typed.size());
        EXPECT_TRUE(eventually([&process] { return process.state() == QProcess::NotRunning; }));
        return std::to_string(process.exitCode()) + ": " + process.readAll().toStdString();
    }

    const QString project = TestRun::makeFolder();
    const QString link = TestRun::makeFolder() + "/brin";
    QProcessEnvironment environment;
};

}

TEST_F(Brin, StartsBrindleAndOpensTheProjectsDatabaseWithoutRunningItsCode)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    const Connection &server = database.connection;
    writeFileAtomically(
        project + "/knexfile.js",
        QString("require('fs').writeFileSync('ran', '')\nmodule.exports = { client: 'pg', connection: {\n"
                "host: '%1', port: %2, user: '%3', database: '%4', password: process.env.DB_PASSWORD } }")
            .arg(server.host, QString::number(server.port), server.user, server.database)
            .toUtf8());
    const auto summary = QString("Project   %1 (Knex)\nDatabase  postgresql://%2:***@%3:%4/%5\nFrom      knexfile.js\n")
                             .arg(project, server.user, server.host, QString::number(server.port), server.database)
                             .toStdString();

    environment.insert("DB_PASSWORD", database.password);
    environment.insert("RAILS_ENV", "production");
    EXPECT_EQ(brin({ "." }, "\n"),
              "0: " + summary + "Open in Brindle? [Y/n] Opened " + server.database.toStdString() + " in Brindle.\n");
    EXPECT_FALSE(QFile::exists(project + "/ran"));
    const QByteArray inherited = readFile(QString("/proc/%1/environ").arg(runningBrindle())).value();
    EXPECT_TRUE(inherited.contains("HOME="));
    EXPECT_FALSE(inherited.contains("DB_PASSWORD"));
    EXPECT_FALSE(inherited.contains("RAILS_ENV"));

    environment.insert("DB_PASSWORD", "mistyped");
    const std::string refusal = brin({ "--yes" });
    EXPECT_THAT(refusal, testing::StartsWith("1: " + summary));
    EXPECT_THAT(refusal, HasSubstr("password authentication failed"));
    EXPECT_THAT(refusal, Not(HasSubstr("mistyped")));
}

TEST_F(Brin, LetsAnAgentSeeTheOneChangedColumnOfARailsProject)
{
    const SQLTestDatabase database(DatabaseType::postgresql, "CREATE TABLE users (id bigserial PRIMARY KEY, age text)");
    const Connection &server = database.connection;
    QDir(project).mkdir("config");
    QDir(project).mkdir("db");
    writeFileAtomically(
        project + "/config/database.yml",
        QString("development:\n  adapter: postgresql\n  host: %1\n  port: %2\n  username: %3\n"
                "  password: \"%4\"\n  database: %5\n")
            .arg(server.host, QString::number(server.port), server.user, database.password, server.database)
            .toUtf8());
    writeFileAtomically(project + "/db/schema.rb", R"(ActiveRecord::Schema[7.1].define(version: 1) do
  create_table "users", force: :cascade do |t|
    t.integer "age"
  end
end)");
    ASSERT_THAT(brin({ "--yes" }), testing::StartsWith("0: "));

    QProcess agent;
    agent.start(TestRun::buildFolder() + "/brindle-mcp", QStringList());
    agent.write(R"({"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":"check_drift","arguments":{}}})"
                "\n");
    ASSERT_TRUE(eventually([&agent] { return agent.canReadLine(); }));
    EXPECT_EQ(parseJson(agent.readLine()).at("result").at("content").at(0).at("text").get<QString>(),
              "Drift detected: 1 differences\n1. [TYPE_MISMATCH] users.age — type (code=integer, database=text)\n"
              "Suggested fix: rails db:migrate");
    agent.closeWriteChannel();
    EXPECT_TRUE(agent.waitForFinished());
}

TEST_F(Brin, SendsNothingWithoutAYesAndPrintsNoPassword)
{
    const QString url = "postgres://ann:secret@127.0.0.1:1/sh%1Bop";
    const std::string summary = "Database  postgresql://ann:***@127.0.0.1:1/shop\nFrom      the command line\n";
    EXPECT_EQ(brin({ url, "--dry-run" }), "0: " + summary);
    EXPECT_EQ(brin({ url }), "2: " + summary + "No terminal to ask on. Add --yes.\n");
    EXPECT_EQ(brin({ url }, "nope\n"), "1: " + summary + "Open in Brindle? [Y/n] ");
    EXPECT_EQ(brin({ url }, "\x04"), "1: " + summary + "Open in Brindle? [Y/n] \n");
    EXPECT_THAT(brin({ "--url-env", url }), AllOf(testing::StartsWith("1: "), Not(HasSubstr("secret"))));
    EXPECT_THAT(brin({ "--new-window" }), testing::StartsWith("2: "));
    EXPECT_EQ(runningBrindle(), 0);

    const QString dataFolder = environment.value("XDG_DATA_HOME");
    environment.insert("XDG_DATA_HOME", '/' + QString(120, 'x'));
    EXPECT_EQ(brin({ url, "-y" }),
              "1: " + summary + "Socket path too long (132 > 108): /" + std::string(120, 'x') + "/brin.sock\n");
    environment.insert("XDG_DATA_HOME", dataFolder);

    environment.insert("QT_QPA_PLATFORM", "none-such");
    EXPECT_EQ(brin({ url, "-y" }),
              "1: " + summary + "Brindle did not start. Run " + TestRun::buildFolder().toStdString()
                  + "/Brindle to see why.\n");
}

TEST_F(Brin, RunsNoNodeOfTheProjectsOwn)
{
    QDir(project).mkpath("node_modules/.bin");
    writeFileAtomically(project + "/schema.prisma", "datasource db {\n url = \"postgres://127.0.0.1:1/a\"\n}");
    for (const QString &node : QStringList { project + "/node", project + "/node_modules/.bin/node" }) {
        writeFileAtomically(node, "#!/bin/sh\n: > ran");
        QFile::setPermissions(node, QFile::ReadOwner | QFile::ExeOwner);
    }
    environment.insert("PATH", ".:" + project + "/node_modules/.bin:" + environment.value("PATH"));
    environment.insert("QT_QPA_PLATFORM", "none-such");
    EXPECT_THAT(brin({ "-y" }), HasSubstr("Brindle did not start."));
    EXPECT_FALSE(QFile::exists(project + "/ran"));
}

TEST_F(Brin, EntersTheMCPServerInAClientAndTakesItOutAgain)
{
    const QString file = QDir::homePath() + "/.cursor/mcp.json";
    const Json others = { { "mcpServers", { { "other", { { "command", "x" } } } } } };
    QDir::home().mkdir(".cursor");
    writeFileAtomically(file, jsonBytes(others));

    EXPECT_EQ(brin({ "mcp", "status", "cursor" }), "0: Cursor          Not configured\n");
    EXPECT_THAT(brin({ "mcp", "install" }),
                AllOf(HasSubstr("Cursor          Configured\n"), HasSubstr("Windsurf        Not on this machine\n")));
    EXPECT_EQ(parseJson(readFile(file).value()).at("mcpServers").at("brindle").at("command").get<QString>(),
              TestRun::buildFolder() + "/brindle-mcp");
    EXPECT_EQ(brin({ "mcp", "uninstall", "cursor" }), "0: Cursor          Removed\n");
    EXPECT_EQ(brin({ "mcp", "install", "windsurf" }), "1: Windsurf        Not on this machine\n");
    EXPECT_EQ(parseJson(readFile(file).value()), others);
    EXPECT_THAT(brin({ "mcp", "install", "nobody" }), testing::StartsWith("2: The clients are claude-desktop, "));
}

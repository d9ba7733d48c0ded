#include "drift/check/ProjectEnvironment.h"
#include "drift/check/fix/ResolvedCommand.h"
#include "platform/files/Files.h"
#include "support/Processes.h"
#include "support/Testing.h"

#include <QDir>

namespace {

class FixCommand : public testing::Test {
protected:
    FixCommand()
    {
        qputenv("SHELL", "/bin/bash");
        QDir().mkdir(project);
    }

    CommandResult run(const QString &command) const { return wait(execute({ command, project })); }
    QString read(const QString &name) const { return readFile(project + '/' + name).value_or("").trimmed(); }

    const QString project = TestRun::makeFolder() + "/O'Brien $HOME";
    const QString log = QDir::homePath() + "/.brindle/fix-audit.log";
};

}

TEST_F(FixCommand, UsesTheProjectsPackageManager)
{
    struct Case {
        QStringList lockFiles;
        QByteArray manifest;
        QString runner;
    };
    const Case cases[] {
        { {}, "{", "npx" },
        { {}, R"({"packageManager":"deno@2"})", "npx" },
        { {}, R"({"packageManager":"Yarn@4.1.0"})", "yarn exec" },
        { { "app/package-lock.json", "app/yarn.lock" }, "{}", "yarn exec" },
        { { "app/pnpm-lock.yaml", "app/bun.lockb" }, "{}", "bunx" },
        { { "pnpm-lock.yaml" }, R"({"packageManager":"yarn@4"})", "pnpm exec" },
        { { "pnpm-lock.yaml", "app/package-lock.json" }, "{}", "npx" },
    };
    for (const auto &[lockFiles, manifest, runner] : cases) {
        const QDir workspace(TestRun::makeFolder());
        workspace.mkdir("app");
        writeFileAtomically(workspace.filePath("app/package.json"), manifest);
        for (const QString &name : lockFiles)
            writeFileAtomically(workspace.filePath(name), "");
        EXPECT_EQ(ResolvedCommand("{runner} x", workspace.filePath("app")).displayString, runner + " x");
    }
}

TEST_F(FixCommand, RunsInTheProjectWithTheUsersSetUpAndIsLoggedWithoutCredentials)
{
    writeFileAtomically(
        QDir::homePath() + "/.bash_profile",
        "cd /\nmigrate() { pwd > where; echo ' half '; echo 'no postgres://ann:s3@cret@db/x' >&2; return 3; }");
    const CommandResult result = run("migrate");
    EXPECT_EQ(read("where"), project);
    EXPECT_EQ(result.failureMessage(), "half\nno postgres://***@db/x");
    EXPECT_EQ(run("false").failureMessage(), "Command failed with exit code 1");

    const QString entries
        = QString(readFile(log).value()).replace(QRegularExpression(R"((?m)^[-\d]{10}T[:\d]{8}Z)"), "TIME");
    EXPECT_EQ(entries,
              "TIME cmd=\"migrate\" cwd=\"" + project
                  + "\" exit=3 stdout=\" half \n\" stderr=\"no postgres://***@db/x\n\"\n"
                    "TIME cmd=\"false\" cwd=\""
                  + project + "\" exit=1 stdout=\"\" stderr=\"\"\n");
    EXPECT_FALSE(QFile::permissions(log) & (QFile::ReadGroup | QFile::ReadOther));
}

TEST_F(FixCommand, RunsUnderTheProjectsOwnEnvironmentOnly)
{
    const QString profile = QDir::homePath() + "/.bash_profile";
    writeFileAtomically(profile, "export APP_ENV=profile RAILS_ENV=profile; see() { env >> seen; }");
    qputenv("NODE_ENV", "started");
    QProcessEnvironment variables;
    variables.insert("RAILS_ENV", "production");
    variables.insert("DJANGO_SETTINGS_MODULE", R"(a \1 && 'b')");
    const QString command = commandUnder(variables, "see && see ' && '");
    run(command);
    qunsetenv("NODE_ENV");
    QFile::remove(profile);

    const QString assignments = R"(RAILS_ENV=production DJANGO_SETTINGS_MODULE='a '\\'1 && '\''b'\''' )";
    EXPECT_EQ(command, assignments + "see && " + assignments + "see ' && '");
    QStringList seen = read("seen").split('\n').filter(QRegularExpression("^(\\w+_ENV|DJANGO_\\w+)="));
    seen.sort();
    EXPECT_EQ(seen,
              (QStringList { R"(DJANGO_SETTINGS_MODULE=a \1 && 'b')", R"(DJANGO_SETTINGS_MODULE=a \1 && 'b')",
                             "RAILS_ENV=production", "RAILS_ENV=production" }));
}

TEST_F(FixCommand, TellsAllOfALongReason)
{
    const QString trace = "Traceback:\n" + QString("  in a function\n").repeated(1000) + "KeyError: 'USER'";
    writeFileAtomically(project + "/trace", trace.toUtf8());
    writeFileAtomically(QDir::homePath() + "/.bash_profile", "echo 'The terminal is not fully functional.' >&2");
    EXPECT_EQ(run("cat trace >&2; false").failureMessage(), trace);
}

TEST_F(FixCommand, EndsAtItsTimeLimitWithAllItsChildren)
{
    const ResolvedCommand stubborn("(trap '' TERM; sleep 600 & echo $! > child; echo begun; wait); true", project);
    const CommandResult result = wait(execute(stubborn, {}, std::chrono::seconds(5)));
    EXPECT_EQ(result.failureMessage(), "The command did not end within 5 seconds and was stopped.");
    ASSERT_NE(read("child"), "");
    EXPECT_TRUE(eventually([this] { return isProcessGone(read("child")); }));
    EXPECT_TRUE(readFile(log).value().contains("exit=143 stdout=\"begun"));
}

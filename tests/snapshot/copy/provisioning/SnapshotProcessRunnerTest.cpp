/*
 * Runs small shell commands as single programs and as pipelines, and compares the error text with
 * what a user should read. It also checks that a stop or a time limit leaves no process behind,
 * and how the search path and the pair of pg_dump and psql are chosen. Scripts stand in for the
 * PostgreSQL programs, so no server is needed.
 */
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"

#include "support/SnapshotDestinations.h"
#include "platform/process/Docker.h"
#include "snapshot/copy/provisioning/clone/PostgreSQLToolchain.h"
#include "support/Processes.h"

using namespace std::chrono_literals;
using SnapshotProcessRunner::runSchemaPipeline;

namespace {

SnapshotProcessSpec shell(const QString &commands, const QMap<QString, QString> &environment = {})
{
    return { "/bin/sh", { "-c", commands }, environment };
}

}

TEST(SnapshotProcessRunner, SaysWhyAProgramFailedWithoutItsSecrets)
{
    // Output on stderr is no failure if the program ends with 0, and stdout is not used as a
    // diagnostic. Values of PGPASSWORD and api_key are replaced in the text, surrounding spaces
    // go, and 5000 zeros are cut to 2000.
    const std::pair<SnapshotProcessSpec, QString> cases[] {
        { shell("echo warning >&2"), "" },
        { { "/no/docker" }, "Required executable not found: /no/docker." },
        { shell("echo result; exit 1"), "sh exited with code 1: No diagnostic was returned." },
        { shell("echo \" $PGPASSWORD $api_key $TOKEN $PGUSER \" >&2; exit 2",
                { { "PGPASSWORD", "hunter2" }, { "api_key", "k-123" }, { "TOKEN", "abc" }, { "PGUSER", "alice" } }),
          "sh exited with code 2: [REDACTED] [REDACTED] abc alice" },
        { shell("printf %05000d 0 >&2; exit 1"), "sh exited with code 1: " + QString(2000, '0') },
    };
    for (const auto &[program, failure] : cases)
        EXPECT_EQ(failureOf([&] { wait(SnapshotProcessRunner::run(program, 60s)); }), failure);
}

TEST(SnapshotProcessRunner, APipelineReportsTheFailureThatCausedTheOthers)
{
    const SnapshotProcessSpec cat { "/bin/cat" };
    // A million lines are more than a pipe holds, so the first case passes only if the programs
    // run side by side. In the second, the last program also fails with 3, but the one that
    // refused came first and is the cause.
    const std::pair<QList<SnapshotProcessSpec>, QString> cases[] {
        { { shell("seq 1000000"), cat, shell("test $(wc -l) = 1000000") }, "" },
        { { shell("echo refused >&2; exit 1"), cat, shell("cat; exit 3") }, "sh exited with code 1: refused" },
        // The writers die of the closed pipe.
        { { { "/usr/bin/yes" }, cat, shell("echo syntax >&2; exit 3") }, "sh exited with code 3: syntax" },
        { { cat, { "/no/psql" } }, "Required executable not found: /no/psql." },
    };
    for (const auto &[programs, failure] : cases)
        EXPECT_EQ(failureOf([&] { wait(runSchemaPipeline(programs, 60s)); }), failure);
}

TEST(SnapshotProcessRunner, AStopOrTheTimeLimitEndsEveryChildAndWhatItStarted)
{
    for (const bool stops : { true, false }) {
        const QString file = TestRun::makeFolder() + "/pids";
        const auto pids = [&file] { return QString(readFile(file).value_or("")).split('\n', Qt::SkipEmptyParts); };
        // The shell starts sleep in the background and notes its pid. Ending the shell alone would
        // leave sleep running, which is what the test looks for.
        const SnapshotProcessSpec waiting = shell("sleep 100 & echo $! >>" + file + "; wait");
        std::stop_source stop;
        auto pipeline = runSchemaPipeline({ waiting, waiting }, stops ? 100s : 2s, stop.get_token());
        // Waits for both pids, since a stop before that could end a shell that has not started its
        // sleep yet.
        ASSERT_TRUE(eventually([&] { return pids().size() == 2; }));
        if (stops)
            stop.request_stop();
        EXPECT_EQ(failureOf([&] { wait(std::move(pipeline)); }),
                  stops ? UserCancelled().message()
                        : "pg_dump/psql schema pipeline did not finish before the Local Snapshot timeout.");
        EXPECT_TRUE(eventually([&] { return std::ranges::all_of(pids(), isProcessGone); }, 10'000));
    }
}

TEST(SnapshotProcessRunner, DockersFolderLeadsThePath)
{
    QProcessEnvironment environment;
    // The empty entries, which would mean the current folder, disappear, and /opt/engine moves to
    // the front without being repeated.
    environment.insert("PATH", ":/bin::/opt/engine:");
    EXPECT_EQ(environmentWithDockerPATH(environment, "/opt/engine/docker").value("PATH"),
              QString("/opt/engine:%1/.docker/bin:%1/.orbstack/bin:/bin").arg(QDir::homePath()));
}

TEST(PostgreSQLToolchain, IsTheFirstPairThatIsNewEnoughForTheSource)
{
    const auto folderWith = [](const QByteArray &pgDump, bool hasPsql = true) {
        const QString folder = TestRun::makeFolder();
        writeScript(folder + "/pg_dump", pgDump);
        if (hasPsql)
            writeScript(folder + "/psql", "");
        return folder;
    };
    const QStringList folders { folderWith("echo 'pg_dump (PostgreSQL) 20.1'", false),
                                folderWith("echo 'pg_dump (PostgreSQL) 9.6.24'"),
                                folderWith("echo 'pg_dump (PostgreSQL) 17beta1 (Debian 99)'"), folderWith("exit 1") };
    // Folder 0 is out for lack of psql. Version 9 is served by 9.6, and 10 and 17 by 17beta1,
    // where the 99 in brackets must not be read as the version. For 18 the folder whose pg_dump
    // does not tell its version is taken, and without it there is no result.
    const std::pair<std::optional<int>, int> cases[] { { {}, 1 }, { 9, 1 }, { 10, 2 }, { 17, 2 }, { 18, 3 } };
    for (const auto &[source, index] : cases)
        EXPECT_EQ(wait(PostgreSQLToolchain::locate(source, {}, folders)).value().psql, folders[index] + "/psql");
    EXPECT_FALSE(wait(PostgreSQLToolchain::locate(18, {}, folders.first(3))));
}

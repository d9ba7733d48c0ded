#include "platform/files/FileDescriptor.h"
#include "platform/process/ChildProcess.h"
#include "platform/process/PseudoTerminal.h"
#include "support/Processes.h"
#include "support/Testing.h"

#include <csignal>
#include <fcntl.h>

namespace {

using namespace std::chrono_literals;
using Kind = ChildProcessError::Kind;

ChildProcess shell(const QString &script)
{
    return { .executable = "/bin/sh", .arguments = { "-c", script }, .timeout = 120s };
}

std::optional<Kind> failureKind(const QFuture<ChildProcess::Result> &run)
{
    try {
        wait(run);
    } catch (const ChildProcessError &error) {
        return error.kind();
    }
    return std::nullopt;
}

TEST(ChildProcess, RunsAnInteractiveShellOnATerminal)
{
    const auto terminal = std::make_shared<PseudoTerminal>(24, 80);
    QByteArray screen;
    const ChildProcess bash {
        .executable = "/bin/bash", .arguments = { "--norc" }, .gracePeriod = 120s, .terminal = terminal
    };
    const auto answers = [&](QByteArrayView typed, QByteArrayView answer) {
        terminal->type(typed);
        return eventually([&] {
            char chunk[4096];
            return screen.append(chunk, std::max<ssize_t>(0, read(terminal->descriptor(), chunk, sizeof chunk)))
                .contains(answer);
        });
    };

    const auto first = bash.run();
    terminal->resize(30, 100);
    EXPECT_TRUE(answers("stty size\n", "30 100"));
    EXPECT_TRUE(answers("sh -c 'echo $((6 * 7)); exec sleep 600'\n", "42"));
    EXPECT_TRUE(answers("\x03", "^C"));
    EXPECT_TRUE(answers("sleep 20 & echo $((7 * 8)); exit 3\n", "56"));
    EXPECT_EQ(wait(first).exitCode, 3);

    std::stop_source stop;
    const auto second = bash.run(stop.get_token());
    // fish ends of SIGTERM by itself, and then leaves its jobs.
    EXPECT_TRUE(answers("trap 'exit 7' TERM; echo $((8 * 9))\n", "72"));
    stop.request_stop();
    EXPECT_TRUE(eventually([&second] { return second.isFinished(); })) << "long before its grace period ends";
    EXPECT_EQ(wait(second).waitStatus, SIGHUP);
}

TEST(ChildProcess, PassesInputAndOutputAndGivesTheExitCode)
{
    ChildProcess child = shell("cat; echo oops >&2; exit 3");
    child.standardInput = QByteArray("0123456789").repeated(100'000);
    child.stdoutLimit = child.standardInput.size();
    QByteArray streamed;
    child.onStdoutChunk = [&streamed](QByteArrayView chunk) { streamed += chunk.toByteArray(); };
    const auto result = wait(child.run());
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_TRUE(result.standardOutput == child.standardInput && streamed == child.standardInput);
    EXPECT_EQ(result.standardError, "oops\n");

    --child.stdoutLimit;
    EXPECT_EQ(failureKind(child.run()), Kind::outputTooLarge);

    child.arguments = QStringList { "-c", "kill -KILL $$" }; // and leaves its input unread
    EXPECT_EQ(wait(child.run()).exitCode, 137);
}

TEST(ChildProcess, GetsOnlyWhatItIsGiven)
{
    const FileDescriptor ours(fcntl(STDERR_FILENO, F_DUPFD, 200));
    ChildProcess child = shell("echo $ONLY$HOME; pwd; test -e /proc/$$/fd/200 && echo leaked; kill -PIPE $$");
    child.environment = {};
    child.environment.insert("ONLY", "this");
    child.workingDirectory = "/usr";
    const auto result = wait(child.run());
    EXPECT_EQ(result.standardOutput, "this\n/usr\n");
    EXPECT_EQ(result.exitCode, 128 + SIGPIPE);

    child.workingDirectory = "/no/such/folder";
    EXPECT_EQ(failureKind(child.run()), Kind::launchFailed);
    EXPECT_EQ(failureKind(ChildProcess { "/no/such/program" }.run()), Kind::launchFailed);
}

TEST(ChildProcess, ThatIgnoresSIGTERMDiesWithItsGroup)
{
    ChildProcess child = shell("trap '' TERM; sleep 600 & echo $$ $!; wait");
    std::stop_source source;
    QStringList pids;
    child.onStdoutChunk = [&](QByteArrayView chunk) {
        pids = QString::fromLatin1(chunk).trimmed().split(' ');
        source.request_stop();
    };
    EXPECT_EQ(failureKind(child.run(source.get_token())), Kind::cancelled);
    ASSERT_EQ(pids.size(), 2);
    for (const QString &pid : pids)
        EXPECT_TRUE(eventually([&pid] { return isProcessGone(pid); }));

    child = shell("exec sleep 600 >&- 2>&-");
    child.timeout = 50ms;
    EXPECT_EQ(failureKind(child.run()), Kind::timedOut);
}

TEST(ChildProcess, GetsItsGracePeriodAndIsGoneWhenAllAreEnded)
{
    const QString folder = TestRun::makeFolder();
    ChildProcess child = shell("trap 'sleep 1; touch tidied; exit' TERM; touch started; while :; do sleep 0.1; done");
    child.workingDirectory = folder;
    child.gracePeriod = 100s;
    const auto run = child.run();
    ASSERT_TRUE(eventually([&] { return QFile::exists(folder + "/started"); }));
    ChildProcess::endAll();
    EXPECT_TRUE(QFile::exists(folder + "/tidied"));
    EXPECT_EQ(failureKind(run), Kind::cancelled);
}

}

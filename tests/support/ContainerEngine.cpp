#include "support/ContainerEngine.h"

#include "platform/process/ChildProcess.h"

#include <QProcess>
#include <QStandardPaths>
#include <sys/file.h>

namespace {

QStringList lines(const QStringList &arguments)
{
    return ContainerEngine::docker(arguments).split('\n', Qt::SkipEmptyParts);
}

QStringList containers() { return lines({ "ps", "--all", "--format", "{{.Names}}" }); }
QStringList volumes() { return lines({ "volume", "ls", "--quiet" }); }

/// One test's hold on the engine.
class Turn final : public testing::EmptyTestEventListener {
public:
    void take()
    {
        if (!m_lock.isOpen() && (!m_lock.open(QIODevice::WriteOnly) || flock(m_lock.handle(), LOCK_EX) != 0))
            throw Error("Could not lock " + m_lock.fileName());
    }

private:
    void OnTestEnd(const testing::TestInfo &) override
    {
        if (!m_lock.isOpen())
            return;
        EXPECT_EQ(failureOf(emptyEngine), "");
        m_lock.close();
    }

    static void emptyEngine()
    {
        if (const QStringList names = containers(); !names.isEmpty())
            ContainerEngine::docker(QStringList { "rm", "--force" } + names);
        if (const QStringList names = volumes(); !names.isEmpty())
            ContainerEngine::docker(QStringList { "volume", "rm" } + names);
    }

    QFile m_lock { TestRun::folder() + "/containers.turn" };
};

}

namespace ContainerEngine {

bool canRun()
{
    // Root within another container often may not make namespaces. In a chroot, what is run in a container or copied
    // into it would end up in the system around the chroot.
    static const bool can = QProcess::execute("unshare", { "--mount", "--net", "--pid", "--fork", "true" }) == 0
        && QProcess::execute("sh", { "-c", "r='stat -c %d:%i /'; [ $($r) = $(nsenter --mount=/proc/self/ns/mnt $r) ]" })
            == 0;
    return can;
}

void use()
{
    static Turn *const turn = [] {
        auto *listener = new Turn;
        testing::UnitTest::GetInstance()->listeners().Append(listener);
        return listener;
    }();
    qputenv("DOCKER_HOST", "unix://" + TestRun::sharedServer("containers").folder.toUtf8() + "/docker.sock");
    turn->take();
}

QString docker(const QStringList &arguments)
{
    use();
    const auto result = wait(ChildProcess { .executable = QStandardPaths::findExecutable("docker"),
                                            .arguments = arguments,
                                            .timeout = std::chrono::minutes(2) }
                                 .run());
    if (result.exitCode != 0)
        throw Error(result.standardError);
    return result.standardOutput.trimmed();
}

QString image()
{
    return lines({ "images", "--format", "{{.Repository}}:{{.Tag}}" })
        .filter(QRegularExpression("postgres:\\d+-alpine"))
        .at(0);
}

QStringList contents() { return containers() + volumes(); }

}

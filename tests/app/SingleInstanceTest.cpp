#include "app/SingleInstance.h"
#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QLocalSocket>
#include <QSignalSpy>
#include <unistd.h>

/// Of the sockets that need no file.
static QStringList socketNames()
{
    QStringList names;
    for (const QByteArray &line : readFile("/proc/net/unix").value().split('\n')) {
        if (const auto start = line.indexOf("@brindle-"); start >= 0)
            names.append(line.mid(start + 1));
    }
    return names;
}

TEST(SingleInstance, OnlyTheSameUserBringsTheWindowBack)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act as another user";
    const QStringList others = socketNames();
    const QString folder = TestRun::makeFolder();
    SingleInstance running(folder);
    ASSERT_EQ(running.claim(), SingleInstance::Role::first);
    QSignalSpy startedAgain(&running, &SingleInstance::startedAgain);

    for (const QString &name : socketNames()) {
        if (others.contains(name))
            continue;
        QLocalSocket stranger;
        stranger.setSocketOptions(QLocalSocket::AbstractNamespaceOption);
        ASSERT_EQ(seteuid(65534), 0);
        stranger.connectToServer(name);
        ASSERT_EQ(seteuid(0), 0);
        EXPECT_TRUE(eventually([&stranger] { return stranger.state() == QLocalSocket::UnconnectedState; }));
    }
    EXPECT_EQ(startedAgain.count(), 0);

    for (const QStringList &arguments : { QStringList(), QStringList { "--leave-keyboard", "ü" } }) {
        EXPECT_EQ(SingleInstance(folder, arguments).claim(), SingleInstance::Role::handedOver);
        ASSERT_TRUE(eventually([&startedAgain] { return startedAgain.count() == 1; }));
        EXPECT_EQ(startedAgain.takeFirst().value(0).toStringList(), arguments);
    }
}

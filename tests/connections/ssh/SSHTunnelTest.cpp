#include "Tunnels.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "platform/files/FileDescriptor.h"
#include "platform/files/Files.h"
#include "platform/sockets/LocalClients.h"
#include "platform/UUID.h"

#include <QTcpServer>
#include <QTcpSocket>
#include <csignal>
#include <future>
#include <list>

namespace {

using SSHTunnel = Tunnels;

/// Sends while it receives, as a client must that sends more than all buffers hold.
bool echoesIntact(quint16 port, qsizetype size)
{
    QByteArray bytes(size, Qt::Uninitialized);
    QRandomGenerator::securelySeeded().fillRange(reinterpret_cast<quint32 *>(bytes.data()), size / 4);
    const LoopbackClient client(port);
    auto sending = std::async(std::launch::async, [&] { client.send("echo\n" + bytes); });
    return client.receive(size) == bytes;
}

qsizetype openSocketCount()
{
    return std::ranges::count_if(QDir("/proc/self/fd").entryInfoList(QDir::System | QDir::Files),
                                 [](const QFileInfo &file) { return file.symLinkTarget().contains("socket:"); });
}

SSHConfig serverAt(const QString &host, int port) { return { .host = host, .port = port, .user = "tester" }; }

}

TEST_F(SSHTunnel, BusyClientsLoseNoByteEvenWhileKeysAreRenewed)
{
    const quint16 port = open(SSHServer::own({ "-o", "RekeyLimit=4M" }).trusted().keyLogin());
    std::vector<std::future<bool>> clients;
    for (int count = 0; count < 4; ++count)
        clients.push_back(std::async(std::launch::async, echoesIntact, port, 6'000'000));
    for (auto &client : clients)
        EXPECT_TRUE(client.get());
}

TEST_F(SSHTunnel, AClientThatDoesNotReadHoldsUpNobodyAndLosesNothing)
{
    const quint16 port = open(SSHServer::shared().trusted().keyLogin());
    const LoopbackClient stalled(port);
    stalled.send("give 30000000\n");
    ASSERT_EQ(stalled.receive(1).size(), 1);

    EXPECT_TRUE(echoesIntact(port, 12'000'000));
    EXPECT_EQ(stalled.receive(40'000'000).size(), 30'000'000 - 1);
}

TEST_F(SSHTunnel, ClientsComeAndGoWithoutHarmOrLeftovers)
{
    const quint16 port = open(SSHServer::shared().trusted().keyLogin());
    const qsizetype socketsBefore = openSocketCount();
    {
        const LoopbackClient silent(port), leavesInTheMiddle(port), endsItsSide(port);
        leavesInTheMiddle.send("give 100000000000\n");
        leavesInTheMiddle.receive(1000);
        endsItsSide.send("count\n" + QByteArray(3'000'000, 'x'));
        endsItsSide.endSending();
        EXPECT_EQ(endsItsSide.receive(100), "3000000");
    }
    EXPECT_TRUE(echoes(port));
    EXPECT_TRUE(eventually([&] { return openSocketCount() <= socketsBefore; }));
}

TEST_F(SSHTunnel, ClosesClientsWhenTheRemotePortRefusesAndLivesOn)
{
    const QUuid id = QUuid::createUuid();
    Connection connection = toEcho(SSHServer::shared().trusted().keyLogin());
    connection.port = TestRun::freePort();
    const quint16 port = wait(m_tunnels.createTunnel(connection, {}, id));
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_EQ(LoopbackClient(port).receive(1), "");
    EXPECT_EQ(m_tunnels.localPort(id), port);
}

TEST_F(SSHTunnel, SaysWhichStepFailedAndLeavesNothingOpen)
{
    settings().setValue(UserSettings::connectionTimeoutSeconds, 3);
    QTcpServer silent, rude;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost) && rude.listen(QHostAddress::LocalHost));
    silent.pauseAccepting();
    QObject::connect(&rude, &QTcpServer::newConnection, [&] { delete rude.nextPendingConnection(); });
    const int unused = TestRun::freePort();
    const qsizetype socketsBefore = openSocketCount();

    int beats = 0;
    QTimer heart;
    heart.callOnTimeout([&] { ++beats; });
    heart.start(10);
    EXPECT_EQ(failureToOpen(serverAt("127.0.0.1", silent.serverPort())),
              "Cannot reach SSH server: SSH handshake failed (code -9)");
    EXPECT_GT(beats, 1) << "the main thread goes on meanwhile";

    settings().remove(UserSettings::connectionTimeoutSeconds);
    EXPECT_EQ(failureToOpen(serverAt("", 22)), "Cannot reach SSH server: Cannot resolve :22");
    EXPECT_EQ(failureToOpen(serverAt("127.0.0.1", unused)),
              QString("Cannot reach SSH server: TCP connect to 127.0.0.1:%1 failed").arg(unused));
    EXPECT_THAT(
        failureToOpen(serverAt("127.0.0.1", rude.serverPort())).toStdString(),
        testing::MatchesRegex("Cannot reach SSH server: SSH handshake failed \\(code -[0-9]+\\). The server hung "
                              "up. After wrong passwords many refuse .*"));
    EXPECT_TRUE(eventually([&] { return openSocketCount() <= socketsBefore; }));
}

TEST_F(SSHTunnel, AServerWhoseBannerHasNoEndIsGivenUpBeforeItsTime)
{
    bool hasLeft = false;
    QTcpServer talkative;
    ASSERT_TRUE(talkative.listen(QHostAddress::LocalHost));
    QObject::connect(&talkative, &QTcpServer::newConnection, [&] {
        QTcpSocket *client = talkative.nextPendingConnection();
        const auto talk = [client] { client->write(QByteArray("Welcome!\r\n").repeated(100'000)); };
        QObject::connect(client, &QTcpSocket::bytesWritten, talk);
        QObject::connect(client, &QTcpSocket::disconnected, [&] { hasLeft = true; });
        talk();
    });
    EXPECT_EQ(failureToOpen(serverAt("127.0.0.1", talkative.serverPort())),
              "Cannot reach SSH server: SSH handshake failed (code -43)");
    EXPECT_TRUE(eventually([&] { return hasLeft; }));
}

/// Used by the threads of this program, but for what an abandoned call of an earlier test still computes at idle priority.
static double processorSeconds()
{
    constexpr int userTime = 11, systemTime = 12, policy = 38; // behind the name
    double ticks = 0;
    for (const QString &thread : QDir("/proc/self/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const QString text = readFile("/proc/self/task/" + thread + "/stat").value_or("");
        const QStringList fields = text.section(") ", -1).split(' ');
        if (fields.value(policy).toInt() != SCHED_IDLE)
            ticks += fields.value(userTime).toDouble() + fields.value(systemTime).toDouble();
    }
    return ticks / sysconf(_SC_CLK_TCK);
}

TEST_F(SSHTunnel, AClientForWhomNoFileDescriptorIsLeftWaitsWithoutKeepingTheProcessorBusy)
{
    const quint16 port = open(SSHServer::shared().trusted().keyLogin());
    const double before = processorSeconds();
    std::vector<FileDescriptor> taken;
    while (taken.empty() || taken.back())
        taken.emplace_back(dup(STDERR_FILENO));
    taken.resize(taken.size() - 2); // for the client's own end
    const LoopbackClient client(port);
    client.send("echo\nhello");

    const QDeadlineTimer second(1000);
    ASSERT_TRUE(eventually([&] { return second.hasExpired(); }));
    taken.clear(); // nothing could be read or reported without one
    EXPECT_LT(processorSeconds() - before, 0.5);
    EXPECT_EQ(client.receive(5), "hello");
}

TEST_F(SSHTunnel, LeavesTheProgramFileDescriptorsHoweverManyClientsCome)
{
    const quint16 port = open(SSHServer::shared().trusted().keyLogin());
    std::list<LoopbackClient> clients;
    while (clients.size() < mostLocalClients)
        clients.emplace_back(port);
    EXPECT_EQ(LoopbackClient(port).receive(1), "");
    clients.clear();
    EXPECT_TRUE(eventually([&] { return echoes(port); }));
}

TEST_F(SSHTunnel, AStopEndsTheWaitForASilentServer)
{
    settings().setValue(UserSettings::connectionTimeoutSeconds, 600);
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    std::stop_source stop;
    QObject::connect(&silent, &QTcpServer::newConnection, [&] { stop.request_stop(); });

    EXPECT_EQ(failureToOpen(serverAt("127.0.0.1", silent.serverPort()), {}, stop.get_token()),
              UserCancelled().message());
    const QTcpSocket *socket = silent.nextPendingConnection();
    EXPECT_TRUE(eventually([&] { return socket->state() == QAbstractSocket::UnconnectedState; }));
}

TEST_F(SSHTunnel, AKilledServerIsReportedUnderTheTunnelsPresentNameAndNobodyElseGetsThePort)
{
    const SSHServer server = SSHServer::own().trusted();
    const QUuid idle = QUuid::createUuid(), first = QUuid::createUuid(), adopted = QUuid::createUuid();
    const quint16 idlePort = open(server.keyLogin(), idle), busyPort = open(server.keyLogin(), first);
    m_tunnels.adoptTunnel(first, adopted);
    const LoopbackClient client(busyPort);
    client.send("echo\n.");
    client.receive(1);
    QList<QUuid> dead;
    notifications().observe(brindleSSHTunnelDied, &m_tunnels, [&](const SSHTunnelDiedInfo &info) {
        EXPECT_TRUE(info.error.startsWith("Keep-alive failed (rc=-")) << info.error;
        dead.append(info.connectionID);
    });

    server.signal(SIGKILL);
    ASSERT_TRUE(eventually([&] { return dead.size() == 2; }));
    EXPECT_THAT(dead, testing::UnorderedElementsAre(idle, adopted));
    EXPECT_EQ(client.receive(1), "");
    EXPECT_EQ(m_tunnels.localPort(adopted), std::nullopt);
    for (const quint16 port : { idlePort, busyPort }) {
        EXPECT_FALSE(QTcpServer().listen(QHostAddress::LocalHost, port));
        EXPECT_EQ(LoopbackClient(port).receive(1), "");
    }
    wait(m_tunnels.closeTunnel(adopted));
    EXPECT_TRUE(isClosed(busyPort));
}

TEST_F(SSHTunnel, ClosingAndReplacingFreeThePortAndReportNoDeathEvenWhenTheServerIsFrozen)
{
    const SSHServer server = SSHServer::own().trusted();
    notifications().observe(brindleSSHTunnelDied, &m_tunnels, [] { ADD_FAILURE() << "a death was reported"; });
    const QUuid connection = QUuid::createUuid(), session = QUuid::createUuid();
    const quint16 older = open(server.keyLogin(), connection), newer = open(server.keyLogin(), session);
    EXPECT_EQ(failureOf([&] { open(server.keyLogin(), session); }),
              "Tunnel already exists for connection " + uuidText(session));

    m_tunnels.adoptTunnel(QUuid::createUuid(), connection);
    EXPECT_EQ(m_tunnels.localPort(connection), older);
    m_tunnels.adoptTunnel(session, connection);
    EXPECT_EQ(m_tunnels.localPort(session), std::nullopt);
    EXPECT_EQ(m_tunnels.localPort(connection), newer);
    EXPECT_TRUE(eventually([&] { return isClosed(older); }));

    const LoopbackClient client(newer);
    client.send("echo\n.");
    client.receive(1);
    server.signal(SIGSTOP);
    wait(m_tunnels.closeTunnel(connection));
    EXPECT_TRUE(isClosed(newer));
    EXPECT_EQ(client.receive(1), "");
    server.signal(SIGKILL);
}

// A tunnel beside OpenSSH's own `ssh -L`, both through the same server.

#include "DelayingRelay.h"
#include "Measuring.h"
#include "connections/ssh/SSHTunnelManager.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/files/Folders.h"
#include "support/EchoServer.h"
#include "support/LoopbackClient.h"
#include "support/PostgreSQLServer.h"
#include "support/SSHServer.h"
#include "support/Testing.h"

#include <QCoreApplication>
#include <QProcess>

namespace {

constexpr qsizetype megabyte = 1'000'000;

class OpenSSHForward {
public:
    OpenSSHForward(const SSHConfig &login, qint64 remotePort)
    {
        m_process.start("ssh",
                        { "-N", "-F", "none", "-o", "UserKnownHostsFile=" + expandTilde("~/.ssh/known_hosts"), "-i",
                          *login.keyPath, "-p", QString::number(login.port), "-L",
                          QString("127.0.0.1:%1:127.0.0.1:%2").arg(port).arg(remotePort),
                          login.user + '@' + login.host });
        if (!eventually([this] { return failureOf([this] { LoopbackClient { port }; }).isEmpty(); }))
            throw Error("ssh -L did not start: " + m_process.readAllStandardError());
    }
    ~OpenSSHForward()
    {
        m_process.terminate();
        m_process.waitForFinished();
    }

    const quint16 port = quint16(TestRun::freePort());

private:
    QProcess m_process;
};

void download(const LoopbackClient &client, qsizetype megabytes)
{
    client.send("give " + QByteArray::number(megabytes * megabyte) + '\n');
    for (qsizetype count = 0; count < megabytes; ++count) {
        if (client.receive(megabyte).size() != megabyte)
            throw Error("Bytes were lost on the way from the server");
    }
}

void upload(const LoopbackClient &client, qsizetype megabytes)
{
    const QByteArray bytes(megabyte, 'x');
    client.send("count\n");
    for (qsizetype count = 0; count < megabytes; ++count)
        client.send(bytes);
    client.endSending();
    if (client.receive(20).toLongLong() != megabytes * megabyte)
        throw Error("Bytes were lost on the way to the server");
}

quint16 tunnelTo(SSHTunnelManager &tunnels, const SSHConfig &login, qint64 port)
{
    return wait(
        tunnels.createTunnel({ .host = "127.0.0.1", .port = port, .sshConfig = login }, {}, QUuid::createUuid()));
}

void compareThroughput(const QString &link, const SSHConfig &login, qsizetype megabytes, std::optional<double> aim)
{
    SSHTunnelManager tunnels;
    const quint16 ours = tunnelTo(tunnels, login, echoServerPort());
    const OpenSSHForward theirs(login, echoServerPort());
    for (const auto &[direction, transfer] : { std::pair("from", &download), std::pair("to", &upload) }) {
        const auto through = [=](quint16 port) {
            return [=] {
                return double(megabytes) * 1000 / millisecondsOf([=] { transfer(LoopbackClient(port), megabytes); });
            };
        };
        const QList<double> speeds = mediansInTurn({ through(ours), through(theirs.port) }, 3);
        printHeading(QString("%1 MB %2 the server over %3").arg(megabytes).arg(direction, link));
        printFigure("tunnel", speeds[0], "MB/s");
        printFigure("ssh -L", speeds[1], "MB/s");
        if (aim)
            printFigure("tunnel / ssh -L", speeds[0] / speeds[1], "x", Aim::atLeast, *aim);
        else
            printFigure("tunnel / ssh -L", speeds[0] / speeds[1], "x");
    }
}

std::function<double()> roundTripThrough(qint64 port, TestDatabase database)
{
    database.connection.port = port;
    return [engine = PostgreSQLServer::connectedEngine(database)] {
        return millisecondsOf([&] { engine->execute("SELECT 1").waitForFinished(); });
    };
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    QCoreApplication application(argc, argv);
    const SSHServer server = SSHServer::shared().trusted();
    const SSHConfig login = server.keyLogin();
    SSHConfig distant = login;
    distant.port = delayedPort(login.port);
    appendToSSHFile("known_hosts", "[127.0.0.1]:" + QByteArray::number(distant.port) + ' ' + server.hostKey());
    compareThroughput(QString("a link of %1 ms").arg(relayRoundTripMilliseconds), distant, 100, 0.9);
    compareThroughput("the loopback", login, 500, std::nullopt);

    SSHTunnelManager tunnels;
    const TestDatabase database = PostgreSQLServer::createDatabase();
    const qint64 port = database.connection.port;
    const OpenSSHForward openSSH(login, port);
    const QList<double> times
        = mediansInTurn({ roundTripThrough(port, database), roundTripThrough(tunnelTo(tunnels, login, port), database),
                          roundTripThrough(openSSH.port, database) },
                        1000);
    printHeading("The round trip of SELECT 1");
    printFigure("direct", times[0], "ms");
    printFigure("added by ssh -L", times[2] - times[0], "ms");
    printFigure("added by the tunnel", times[1] - times[0], "ms", Aim::atMost, 1);
}

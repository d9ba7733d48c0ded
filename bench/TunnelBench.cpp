// A tunnel beside OpenSSH's own `ssh -L`, both through the same server.

#include "Measuring.h"
#include "connections/ssh/SSHTunnelManager.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/Folders.h"
#include "support/EchoServer.h"
#include "support/LoopbackClient.h"
#include "support/PostgreSQLServer.h"
#include "support/SSHServer.h"
#include "support/Testing.h"

#include <QCoreApplication>
#include <QProcess>

namespace {

constexpr qsizetype megabytes = 500, megabyte = 1'000'000;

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

void download(const LoopbackClient &client)
{
    client.send("give " + QByteArray::number(megabytes * megabyte) + '\n');
    for (qsizetype count = 0; count < megabytes; ++count) {
        if (client.receive(megabyte).size() != megabyte)
            throw Error("Bytes were lost on the way from the server");
    }
}

void upload(const LoopbackClient &client)
{
    const QByteArray bytes(megabyte, 'x');
    client.send("count\n");
    for (qsizetype count = 0; count < megabytes; ++count)
        client.send(bytes);
    client.endSending();
    if (client.receive(20).toLongLong() != megabytes * megabyte)
        throw Error("Bytes were lost on the way to the server");
}

void compareThroughput(const QString &direction, void (*transfer)(const LoopbackClient &), quint16 ours, quint16 theirs)
{
    const auto through = [transfer](quint16 port) {
        return [=] { return megabytes * 1000 / millisecondsOf([=] { transfer(LoopbackClient(port)); }); };
    };
    const QList<double> speeds = mediansInTurn({ through(ours), through(theirs) }, 3);
    printHeading(QString("%1 MB %2").arg(megabytes).arg(direction));
    printFigure("tunnel", speeds[0], "MB/s");
    printFigure("ssh -L", speeds[1], "MB/s");
    printFigure("tunnel / ssh -L", speeds[0] / speeds[1], "x", Aim::atLeast, 0.9);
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
    const SSHConfig login = SSHServer::shared().trusted().keyLogin();
    SSHTunnelManager tunnels;
    const auto tunnelTo = [&](qint64 port) {
        return wait(
            tunnels.createTunnel({ .host = "127.0.0.1", .port = port, .sshConfig = login }, {}, QUuid::createUuid()));
    };

    const quint16 tunnelToEcho = tunnelTo(echoServerPort());
    const OpenSSHForward openSSHToEcho(login, echoServerPort());
    compareThroughput("from the server", download, tunnelToEcho, openSSHToEcho.port);
    compareThroughput("to the server", upload, tunnelToEcho, openSSHToEcho.port);

    const TestDatabase database = PostgreSQLServer::createDatabase();
    const qint64 port = database.connection.port;
    const OpenSSHForward openSSH(login, port);
    const QList<double> times
        = mediansInTurn({ roundTripThrough(port, database), roundTripThrough(tunnelTo(port), database),
                          roundTripThrough(openSSH.port, database) },
                        1000);
    printHeading("The round trip of SELECT 1");
    printFigure("direct", times[0], "ms");
    printFigure("added by ssh -L", times[2] - times[0], "ms");
    printFigure("added by the tunnel", times[1] - times[0], "ms", Aim::atMost, 1);
}

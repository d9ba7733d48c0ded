#include "support/TestRun.h"

#include "platform/files/Files.h"
#include "platform/Settings.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QProcess>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QThread>
#include <csignal>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

QString makeFolderLike(const QString &pattern)
{
    QTemporaryDir made(pattern);
    made.setAutoRemove(false);
    // Servers that do not run as root must get through.
    QFile::setPermissions(made.path(), QFile::permissions(made.path()) | QFile::ExeGroup | QFile::ExeOther);
    return made.path();
}

/// Starts a script that is the leader of a process group of its own, and gives the number of both.
qint64 startDetached(const QString &script, const QStringList &arguments, const QString &folder)
{
    QProcess process;
    process.setProgram("setsid");
    process.setArguments(QStringList(TestRun::sourceFolder() + "/tests/support/" + script) + arguments);
    process.setWorkingDirectory(folder);
    process.setStandardInputFile(QProcess::nullDevice());
    process.setStandardOutputFile(folder + "/log", QIODevice::Append);
    process.setStandardErrorFile(folder + "/log", QIODevice::Append);
    qint64 pid = 0;
    if (!process.startDetached(&pid))
        throw Error("Could not start " + script);
    return pid;
}

/// A server binds its port only seconds after it was chosen. Until this program ends, no other test on the machine can
/// claim the same one.
bool claimPort(int port)
{
    sockaddr_un name { .sun_family = AF_UNIX };
    // The leading NUL makes it a name that is no file.
    snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "brindle-test-port-%d", port);
    const int claim = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (claim < 0)
        throw Error("Could not claim a port: " + qt_error_string(errno));
    if (bind(claim, reinterpret_cast<sockaddr *>(&name), sizeof name) == 0)
        return true;
    close(claim);
    return false;
}

/// Off-screen, Qt remarks on every popover that it cannot be raised, which would bury all other output.
void hideOffscreenRemarks()
{
    static const QtMessageHandler write
        = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext &context, const QString &message) {
              if (!message.startsWith("This plugin does not support"))
                  write(type, context, message);
          });
}

bool isReady(const TestRun::Server &server)
{
    if (QFile::exists(server.folder + "/ready"))
        return true;
    QTcpSocket socket;
    socket.connectToHost(QHostAddress::LocalHost, quint16(server.port));
    return socket.waitForConnected(1000);
}

}

namespace TestRun {

void begin()
{
    qputenv("QT_QPA_PLATFORM", qEnvironmentVariable("BRINDLE_TEST_PLATFORM", "offscreen").toUtf8());
    qputenv("NPM_PACKAGES", NPM_PACKAGES);
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + makeFolder().toUtf8() + "/bus");
    qputenv("XDG_CACHE_HOME", folder().toUtf8() + "/cache");
    qunsetenv("SSH_AUTH_SOCK");
    qunsetenv("DOCKER_CONTEXT");
    hideOffscreenRemarks();
    renewHome();
}

void renewHome()
{
    const QByteArray home = makeFolder().toUtf8();
    QFile::setPermissions(home, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    qputenv("HOME", home);
    qputenv("XDG_RUNTIME_DIR", home);
    qputenv("XDG_DATA_HOME", home + "/data");
    qputenv("XDG_CONFIG_HOME", home + "/config");
    qputenv("DOCKER_HOST", "unix://" + home + "/no-docker.sock"); // never the developer's own engine
    settings().reload();
}

QString folder()
{
    if (!qEnvironmentVariableIsSet("BRINDLE_TEST_RUN")) {
        const QString made = makeFolderLike("/var/tmp/brindle-test.XXXXXX");
        qputenv("BRINDLE_TEST_RUN", made.toUtf8());
        startDetached("clean-up", { made, QString::number(getpid()) }, made);
    }
    return qEnvironmentVariable("BRINDLE_TEST_RUN");
}

QString makeFolder() { return makeFolderLike(folder() + "/XXXXXX"); }

QString sourceFolder() { return SOURCE_FOLDER; }

QString buildFolder() { return BUILD_FOLDER; }

int freePort()
{
    // Below the ports that the system gives to outgoing connections, so that none takes it before its server does.
    for (;;) {
        const int port = QRandomGenerator::global()->bounded(10000, 32000);
        if (claimPort(port) && QTcpServer().listen(QHostAddress::LocalHost, quint16(port)))
            return port;
    }
}

Server startServer(const QString &script, const QStringList &arguments)
{
    Server server { makeFolder(), freePort() };
    server.processGroup = startDetached(
        "servers/" + script, QStringList { server.folder, QString::number(server.port) } + arguments, server.folder);
    writeFileAtomically(server.folder + "/process",
                        readFile(QString("/proc/%1/stat").arg(server.processGroup)).value_or(""));
    for (const QDeadlineTimer deadline(180'000); !isReady(server); QThread::msleep(50)) {
        if (deadline.hasExpired() || kill(pid_t(server.processGroup), 0) != 0)
            throw Error(script + " did not start:\n" + readFile(server.folder + "/log").value_or(""));
    }
    return server;
}

Server sharedServer(const QString &script)
{
    QFile record(folder() + '/' + script);
    if (!record.open(QIODevice::ReadWrite) || flock(record.handle(), LOCK_EX) != 0)
        throw Error("Could not lock " + record.fileName());
    Server server;
    QTextStream stream(&record);
    if (record.size() > 0) {
        stream >> server.folder >> server.port >> server.processGroup;
    } else {
        server = startServer(script);
        stream << server.folder << ' ' << server.port << ' ' << server.processGroup << Qt::endl;
    }
    return server;
}

}

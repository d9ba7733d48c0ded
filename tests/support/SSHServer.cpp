#include "support/SSHServer.h"

#include "platform/files/Files.h"
#include "platform/files/Folders.h"

#include <QDir>
#include <csignal>

namespace {

/// Each connection's process makes a group of its own, so they are found by their parents.
QList<qint64> withDescendants(qint64 ancestor)
{
    QMultiHash<qint64, qint64> children;
    for (const QString &name : QDir("/proc").entryList({ "[0-9]*" }, QDir::Dirs)) {
        QFile status("/proc/" + name + "/stat");
        const QByteArray line = status.open(QIODevice::ReadOnly) ? status.readAll() : "";
        children.insert(line.mid(line.lastIndexOf(')')).split(' ').value(2).toLongLong(), name.toLongLong());
    }
    QList<qint64> family { ancestor };
    for (qsizetype index = 0; index < family.size(); ++index)
        family += children.values(family[index]);
    return family;
}

}

SSHServer SSHServer::shared() { return SSHServer(TestRun::sharedServer("ssh")); }

SSHServer SSHServer::own(const QStringList &options) { return SSHServer(TestRun::startServer("ssh", options)); }

SSHConfig SSHServer::passwordLogin() const { return { "127.0.0.1", port(), "tester", SSHAuthMethod::password }; }

SSHConfig SSHServer::keyLogin(const QString &keyName) const
{
    return { "127.0.0.1", port(), "tester", SSHAuthMethod::keyFile, keyPath(keyName) };
}

QString SSHServer::keyPath(const QString &keyName) const { return m_server.folder + "/keys/" + keyName; }

QByteArray SSHServer::hostKey(const QString &kind) const
{
    return readFile(m_server.folder + "/host_" + kind + ".pub").value().split(' ').first(2).join(' ');
}

SSHServer SSHServer::trusted() const
{
    appendToSSHFile("known_hosts", "[127.0.0.1]:" + QByteArray::number(port()) + ' ' + hostKey());
    return *this;
}

void SSHServer::signal(int number) const
{
    for (const qint64 process : withDescendants(m_server.processGroup))
        kill(pid_t(process), number);
}

void appendToSSHFile(const QString &name, const QByteArray &line)
{
    QDir().mkpath(expandTilde("~/.ssh"));
    const QString path = expandTilde("~/.ssh/" + name);
    writeFileAtomically(path, readFile(path).value_or("") + line + '\n');
}

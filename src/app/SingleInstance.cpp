#include "app/SingleInstance.h"

#include "platform/Log.h"

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QLocalSocket>
#include <QThread>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace std::chrono_literals;

static constexpr QChar separator = u'\0';

/// Every user of this machine can reach a name in the abstract namespace, or take it first.
static bool leadsToSameUser(const QLocalSocket &socket)
{
    ucred peer {};
    socklen_t size = sizeof peer;
    return getsockopt(int(socket.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0
        && peer.uid == geteuid();
}

SingleInstance::Role SingleInstance::claim()
{
    // The other program may hold the lock without answering, because it is just starting or just ending.
    // The time limits of all steps of quitting add up to less than this.
    for (const QDeadlineTimer patience(90s); !patience.hasExpired(); QThread::msleep(50)) {
        if (tryLock()) {
            listen();
            return Role::first;
        }
        if (callRunningProgram())
            return Role::handedOver;
    }
    logError("SingleInstance", "Brindle is already running on " + m_folder + " and does not answer.");
    return Role::lockedOut;
}

/// In the abstract namespace, so that no file is left behind however the program ends.
QString SingleInstance::socketName() const
{
    const QByteArray folder = QFileInfo(m_folder).canonicalFilePath().toUtf8();
    return "brindle-" + QCryptographicHash::hash(folder, QCryptographicHash::Sha256).toHex().left(32);
}

bool SingleInstance::tryLock()
{
    m_lock = FileDescriptor(open(QFile::encodeName(m_folder + "/instance.lock"), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // A folder that cannot be locked at all must not keep the program from starting.
    return flock(m_lock.get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

void SingleInstance::listen()
{
    connect(&m_server, &QLocalServer::newConnection, this, [this] { hear(m_server.nextPendingConnection()); });
    m_server.setSocketOptions(QLocalServer::AbstractNamespaceOption);
    if (!m_server.listen(socketName()))
        logError("SingleInstance", m_server.errorString());
}

/// The caller says all and hangs up.
void SingleInstance::hear(QLocalSocket *caller)
{
    if (!leadsToSameUser(*caller))
        return caller->deleteLater();
    connect(caller, &QLocalSocket::disconnected, this, [this, caller] {
        emit startedAgain(QString::fromUtf8(caller->readAll()).split(separator, Qt::SkipEmptyParts));
        caller->deleteLater();
    });
}

bool SingleInstance::callRunningProgram() const
{
    QLocalSocket socket;
    socket.setSocketOptions(QLocalSocket::AbstractNamespaceOption);
    socket.connectToServer(socketName());
    if (!socket.waitForConnected(1000) || !leadsToSameUser(socket))
        return false;
    socket.write(m_arguments.join(separator).toUtf8());
    socket.waitForBytesWritten(1000);
    return true;
}

#include "wire/SocketPath.h"

#include "platform/Error.h"

#include <QFile>
#include <QStandardPaths>
#include <sys/socket.h>

QString socketPath() { return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/brin.sock"; }

sockaddr_un socketAddress(const QString &path)
{
    const QByteArray bytes = QFile::encodeName(path);
    sockaddr_un address { .sun_family = AF_UNIX };
    if (size_t(bytes.size()) >= sizeof address.sun_path)
        throw Error(QString("Socket path too long (%1 > %2): ").arg(bytes.size() + 1).arg(sizeof address.sun_path)
                    + path);
    std::ranges::copy(bytes, address.sun_path);
    return address;
}

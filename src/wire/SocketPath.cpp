#include "wire/SocketPath.h"

#include <QFile>
#include <QStandardPaths>
#include <sys/socket.h>

QString socketPath() { return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/brin.sock"; }

std::optional<sockaddr_un> socketAddress(const QString &path)
{
    const QByteArray bytes = QFile::encodeName(path);
    sockaddr_un address { .sun_family = AF_UNIX };
    if (size_t(bytes.size()) >= sizeof address.sun_path)
        return std::nullopt;
    std::ranges::copy(bytes, address.sun_path);
    return address;
}

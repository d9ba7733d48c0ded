#pragma once

#include <QByteArray>
#include <sys/stat.h>

/// The same for all names of a file, such as links to it. Empty where there is none. `path` is as the system writes it.
/// The file is not opened: closing it again would drop the locks that SQLite holds on it in this process.
inline QByteArray fileIdentity(const char *path)
{
    struct stat status {};
    return stat(path, &status) == 0
        ? QByteArray::number(quint64(status.st_dev)) + ':' + QByteArray::number(quint64(status.st_ino))
        : QByteArray();
}

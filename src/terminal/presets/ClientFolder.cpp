#include "terminal/presets/ClientFolder.h"

#include "platform/files/Files.h"
#include "platform/files/Folders.h"

#include <QStandardPaths>
#include <fcntl.h>
#include <sys/file.h>

namespace {

/// In memory, if the system gives its users such a place.
QDir parentFolder()
{
    const QString runtime = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    const QDir folder((runtime.isEmpty() ? applicationSupportFolder() : runtime) + "/brindle-terminals");
    folder.mkpath(".");
    return folder;
}

/// Not open if another program has locked the folder and `operation` does not wait.
FileDescriptor lock(const QString &folder, int operation)
{
    FileDescriptor descriptor(open(QFile::encodeName(folder), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return flock(descriptor.get(), operation) == 0 ? std::move(descriptor) : FileDescriptor();
}

}

ClientFolder::ClientFolder()
{
    const QDir parent = parentFolder();
    const FileDescriptor turn = lock(parent.path(), LOCK_EX); // until its own lock, the folder looks left over
    m_folder.emplace(parent.filePath("XXXXXX"));
    if (!m_folder->isValid())
        throw FileError(QString("Could not make a folder in %1: %2").arg(parent.path(), m_folder->errorString()));
    m_lock = lock(path(), LOCK_EX);
    QDir().mkdir(harmlessPlugins());
    QFile::link(MARIADB_PLUGINS "/client_ed25519.so", harmlessPlugins() + "/client_ed25519.so");
}

void ClientFolder::removeLeftOver()
{
    const QDir parent = parentFolder();
    const FileDescriptor turn = lock(parent.path(), LOCK_EX);
    for (const QFileInfo &folder : parent.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        if (const FileDescriptor unused = lock(folder.filePath(), LOCK_EX | LOCK_NB))
            removeTemporaryItem(folder.filePath());
    }
}

#include "platform/files/Files.h"

#include "platform/files/FileDescriptor.h"

#include <QFileInfo>
#include <QSaveFile>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>

namespace {

/// Qt counts a write that the disk took only in part as no error.
class StrictSaveFile final : public QSaveFile {
public:
    using QSaveFile::QSaveFile;

    std::optional<QString> failure;

protected:
    qint64 writeData(const char *bytes, qint64 size) override
    {
        if (!failure && QSaveFile::writeData(bytes, size) != size) {
            failure = qt_error_string();
            setErrorString(*failure);
        }
        return failure ? -1 : size;
    }
};

[[noreturn]] void failToWrite(const QString &path, const QString &reason)
{
    throw FileError(QString("Could not write %1: %2").arg(path, reason));
}

/// A new name outlasts a power cut only once its folder is on the disk. Not every file system can be asked for that.
void syncFolderOf(const QString &path)
{
    const FileDescriptor folder(open(QFile::encodeName(QFileInfo(path).canonicalPath()), O_RDONLY | O_CLOEXEC));
    if (folder)
        fsync(folder.get());
}

}

std::optional<QByteArray> readFile(const QString &path)
{
    QFile file(path);
    if (!file.exists())
        return std::nullopt;
    std::error_code ignored;
    if (std::filesystem::is_fifo(QFile::encodeName(path).toStdString(), ignored)) // to open one would wait for ever
        throw FileError(QString("Could not read %1: it is a named pipe").arg(path));
    const QByteArray content = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    if (file.error() != QFile::NoError)
        throw FileError(QString("Could not read %1: %2").arg(path, file.errorString()));
    return content;
}

std::optional<QByteArray> readProjectFile(const QString &path, qint64 limit)
{
    const auto refuse
        = [&path](const QString &reason) { throw FileError(QString("Cannot read %1: %2").arg(path, reason)); };
    const QFileInfo info(path);
    if (!info.exists())
        return std::nullopt;
    if (!info.isFile()) // to open a named pipe would wait for ever
        refuse("it is not a file");
    QFile file(path);
    file.open(QIODevice::ReadOnly);
    if (file.size() > limit)
        refuse(QString("it is larger than %1 MB").arg(limit >> 20));
    // Some of the system's own files say that they are empty, and never end.
    const QByteArray content = file.isOpen() ? file.read(file.size()) : QByteArray();
    if (file.error() != QFile::NoError)
        refuse(file.errorString());
    return content;
}

void writeFileAtomically(const QString &path, const std::function<void(QFileDevice &)> &write)
{
    StrictSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        failToWrite(path, file.errorString());
    write(file);
    if (file.failure)
        failToWrite(path, *file.failure);
    // commit() would do both of these, and go on when they fail.
    if (!file.flush() || (fsync(file.handle()) != 0 && errno != EINVAL))
        failToWrite(path, qt_error_string());
    if (!file.commit())
        failToWrite(path, file.errorString());
    syncFolderOf(path);
}

void writeFileAtomically(const QString &path, const QByteArray &content)
{
    writeFileAtomically(path, [&content](QFileDevice &file) { file.write(content); });
}

void replaceFile(const QString &path, const QString &replacement)
{
    if (std::rename(QFile::encodeName(replacement), QFile::encodeName(path)) != 0)
        failToWrite(path, qt_error_string());
    syncFolderOf(path);
}

void keepUnreadableFileAside(const QString &path)
{
    QFile file(path);
    if (!file.exists())
        return;
    QString aside = path + ".unreadable";
    for (int number = 2; QFileInfo::exists(aside); ++number)
        aside = path + ".unreadable-" + QString::number(number);
    if (!file.rename(aside))
        throw FileError(QString("Could not move %1 aside: %2").arg(path, file.errorString()));
}

void removeTemporaryItem(const QString &path)
{
    std::error_code ignored;
    std::filesystem::remove_all(QFile::encodeName(path).toStdString(), ignored);
}

#pragma once

#include "platform/Error.h"

#include <QByteArray>
#include <QFileDevice>
#include <functional>
#include <optional>

class FileError : public Error {
public:
    using Error::Error;
};

/// Nothing when there is no such file; throws FileError when there is one that cannot be read.
std::optional<QByteArray> readFile(const QString &path);

/// The same for a file of a project, which anybody may have written: it throws too for what is no plain file, such as a
/// link to a device that never ends, and for one that is larger than `limit`.
std::optional<QByteArray> readProjectFile(const QString &path, qint64 limit = 16 << 20);

/// The one way to write a file: it holds its old content or all of the new, whenever the program or the machine stops
/// and however full the disk is. Throws FileError, or what `write` throws; the file then is as it was.
void writeFileAtomically(const QString &path, const std::function<void(QFileDevice &)> &write);
void writeFileAtomically(const QString &path, const QByteArray &content);

/// Puts a file in the place of another one in the same folder, at one stroke and for good. Throws FileError.
void replaceFile(const QString &path, const QString &replacement);

/// Renames a file that could not be understood to NAME.unreadable (-2, -3 when taken), so that saving does not
/// destroy it. Does nothing when there is no such file. Throws FileError.
void keepUnreadableFileAside(const QString &path);

/// Removes a file, or a folder with all in it. A failure is of no interest.
void removeTemporaryItem(const QString &path);

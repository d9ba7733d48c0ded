#pragma once

#include "platform/Error.h"

#include <QByteArray>
#include <optional>

class FileError final : public Error {
public:
    using Error::Error;
};

/// Nothing when there is no such file; throws FileError when there is one that cannot be read.
std::optional<QByteArray> readFile(const QString &path);

/// The file holds its old content or the new one, whenever the program or the machine stops. Throws FileError.
void writeFileAtomically(const QString &path, const QByteArray &content);

/// Renames a file that could not be understood to NAME.unreadable (-2, -3 when taken), so that saving does not
/// destroy it. Does nothing when there is no such file. Throws FileError.
void keepUnreadableFileAside(const QString &path);

/// Removes a file, or a folder with all in it. A failure is of no interest.
void removeTemporaryItem(const QString &path);

#pragma once

#include "platform/files/FileDescriptor.h"

#include <QTemporaryDir>
#include <optional>

/// Holds what a client reads as long as its terminal is there, the password included. Nobody else can enter the folder. It
/// goes with this object, and after a crash at the next start.
class ClientFolder {
public:
    /// Throws FileError.
    ClientFolder();

    QString path() const { return m_folder->path(); }
    /// Lets MariaDB's client log in by no method that gives the password away.
    QString harmlessPlugins() const { return path() + "/plugins"; }

    /// Those of programs that have ended.
    static void removeLeftOver();

private:
    std::optional<QTemporaryDir> m_folder;
    /// The system lets go of it however this program ends.
    FileDescriptor m_lock;
};

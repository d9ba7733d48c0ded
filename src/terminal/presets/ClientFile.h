#pragma once

#include "platform/files/FileDescriptor.h"

#include <QString>

/// What only this user's programs can read, such as a password. It is never on a disk, and goes with this object, however
/// the program ends.
class ClientFile {
public:
    explicit ClientFile(const QString &text);

    QString path() const;

private:
    FileDescriptor m_descriptor;
};

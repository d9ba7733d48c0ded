#pragma once

#include <QByteArray>
#include <QRandomGenerator>

/// From the system's generator, so they are fit for keys, salts and passwords.
inline QByteArray randomBytes(qsizetype count)
{
    QByteArray bytes(count, Qt::Uninitialized);
    for (char &byte : bytes)
        byte = char(QRandomGenerator::system()->generate());
    return bytes;
}

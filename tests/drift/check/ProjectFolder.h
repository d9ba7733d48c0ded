#pragma once

#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QDir>

/// A new folder with these files in it, each given by its relative path and its content.
inline QString projectFolder(const QList<std::pair<QString, QByteArray>> &files)
{
    const QString root = TestRun::makeFolder();
    for (const auto &[name, content] : files) {
        const QFileInfo file(root + '/' + name);
        file.dir().mkpath(".");
        writeFileAtomically(file.filePath(), content);
    }
    return root;
}

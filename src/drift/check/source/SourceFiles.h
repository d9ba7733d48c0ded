#pragma once

#include <QSet>
#include <QStringList>
#include <functional>
#include <stop_token>

/// The file's text with LF line ends. Throws ORMSchemaParserError: `fileNotFound`, or `parseError` for one that is
/// unreadable, huge, binary or not UTF-8.
QString readSourceText(const QString &path);

/// The paths of the wanted files below a folder, in path order. Hidden names, links, virtual environments and the
/// folders of the given names stay unvisited. Throws UserCancelled after a stop.
QStringList findSourceFiles(const QString &root, const QSet<QString> &skippedFolders,
                            const std::function<bool(const QString &path)> &isWanted, const std::stop_token &stop = {});

/// Another one after any source file below the folder has changed, come or gone.
size_t sourceState(const QString &root, const std::stop_token &stop);

#pragma once

#include <QString>

/// Shows the file in the desktop's file manager, or else opens its folder.
void showInFileManager(const QString &path);

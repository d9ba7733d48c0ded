#pragma once

#include <QString>

/// Where connections, tabs and history are kept. Created, for the user alone, when it is missing.
QString applicationSupportFolder();

/// Where the settings are kept.
QString configurationFolder();

/// Replaces a leading "~" or "~/" by the home folder.
QString expandTilde(const QString &path);

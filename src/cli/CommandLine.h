#pragma once

#include <QStringList>

enum class ExitCode { done = 0, failed = 1, wrongUsage = 2 };

/// All of `brin`. The first argument is the program's name.
ExitCode runCommandLine(const QStringList &arguments);

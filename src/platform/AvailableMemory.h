#pragma once

#include <QString>

/// How many more bytes the program can take before the system ends it: the least that the machine, each control group
/// around the program and `ulimit -m` leave. Caches that the kernel would give up count as free, swap does not.
/// `root` is the folder that holds "proc" and "sys".
qint64 availableMemory(const QString &root = {});

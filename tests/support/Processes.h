#pragma once

#include <QFile>

/// Also true of one that has ended and was not reaped yet.
inline bool isProcessGone(const QString &pid)
{
    QFile status("/proc/" + pid + "/status");
    return !status.open(QIODevice::ReadOnly) || status.readAll().contains("zombie");
}

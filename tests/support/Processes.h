#pragma once

#include <QFile>

inline QByteArray processStatus(const QString &pid)
{
    QFile status("/proc/" + pid + "/status");
    return status.open(QIODevice::ReadOnly) ? status.readAll() : QByteArray();
}

/// Also true of one that has ended and was not reaped yet.
inline bool isProcessGone(const QString &pid)
{
    const QByteArray status = processStatus(pid);
    return status.isEmpty() || status.contains("zombie");
}

/// It waits for something: a key, or a program that it has started.
inline bool isProcessAsleep(const QString &pid) { return processStatus(pid).contains("sleeping"); }

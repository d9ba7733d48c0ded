#include "platform/AvailableMemory.h"

#include "platform/text/NumberText.h"

#include <QFile>
#include <sys/resource.h>

namespace {

constexpr qint64 unlimited = std::numeric_limits<qint64>::max();

/// The two versions of control groups keep the same figures under different names.
struct GroupFiles {
    const char *controller, *folder, *limit, *usage, *statisticsPrefix;
};
constexpr GroupFiles groupVersions[] {
    { "", "/sys/fs/cgroup", "/memory.max", "/memory.current", "" },
    { "memory", "/sys/fs/cgroup/memory", "/memory.limit_in_bytes", "/memory.usage_in_bytes", "total_" },
};

/// Empty when it cannot be read: which of these files exist differs from system to system.
QByteArray contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

std::optional<qint64> numberIn(const QString &path) { return parseInteger(contentOf(path).trimmed().toStdString()); }

std::optional<qint64> numberBehind(const QByteArray &label, const QByteArray &table)
{
    const QByteArrayList words = table.simplified().split(' ');
    const qsizetype at = words.indexOf(label);
    return at < 0 ? std::nullopt : parseInteger(words.value(at + 1).toStdString());
}

qint64 leftOnMachine(const QString &root)
{
    const auto kilobytes = numberBehind("MemAvailable:", contentOf(root + "/proc/meminfo"));
    return kilobytes ? *kilobytes * 1024 : unlimited;
}

qint64 leftToProcess(const QString &root)
{
    rlimit limit;
    if (getrlimit(RLIMIT_RSS, &limit) != 0 || limit.rlim_cur > rlim_t(unlimited))
        return unlimited;
    return qint64(limit.rlim_cur) - numberBehind("VmRSS:", contentOf(root + "/proc/self/status")).value_or(0) * 1024;
}

qint64 leftInGroup(const QString &folder, const GroupFiles &files)
{
    const auto limit = numberIn(folder + files.limit);
    // The older version writes "none" as a number just below the largest.
    if (!limit || *limit > unlimited / 2)
        return unlimited;
    qint64 left = *limit - numberIn(folder + files.usage).value_or(0);
    const QByteArray statistics = contentOf(folder + "/memory.stat");
    for (const QByteArray cache : { "active_file", "inactive_file" })
        left += numberBehind(files.statisticsPrefix + cache, statistics).value_or(0);
    return left;
}

/// Any group above the program's own may set the limit. In a container only the topmost folder exists.
qint64 leftInGroups(const QString &root)
{
    qint64 left = unlimited;
    for (const QString &line :
         QString::fromUtf8(contentOf(root + "/proc/self/cgroup")).split('\n', Qt::SkipEmptyParts)) {
        for (const GroupFiles &files : groupVersions) {
            if (!line.section(':', 1, 1).split(',').contains(files.controller))
                continue;
            QString folder = root + files.folder;
            left = std::min(left, leftInGroup(folder, files));
            for (const QString &name : line.section(':', 2).split('/', Qt::SkipEmptyParts))
                left = std::min(left, leftInGroup(folder += '/' + name, files));
        }
    }
    return left;
}

}

qint64 availableMemory(const QString &root)
{
    return std::min({ leftOnMachine(root), leftInGroups(root), leftToProcess(root) });
}

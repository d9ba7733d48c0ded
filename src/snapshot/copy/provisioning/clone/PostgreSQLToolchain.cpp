#include "snapshot/copy/provisioning/clone/PostgreSQLToolchain.h"

#include "platform/process/Shell.h"
#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"

#include <QCoreApplication>
#include <QRegularExpression>

using namespace std::chrono_literals;

namespace {

QCoro::Task<std::optional<int>> pgDumpMajorVersion(QString pgDump, std::stop_token stop)
{
    QString answer;
    try {
        answer = co_await SnapshotProcessRunner::run({ pgDump, { "--version" } }, 5s, stop);
    } catch (const SnapshotProcessError &) {
        co_return std::nullopt;
    }
    static const QRegularExpression release(R"((\d+)[\d.]*)");
    for (const QRegularExpressionMatch &match : release.globalMatch(answer)) {
        if (const int major = match.captured(1).toInt(); major > 8)
            co_return major;
    }
    co_return std::nullopt;
}

}

QStringList PostgreSQLToolchain::candidateDirectories()
{
    QStringList folders { QCoreApplication::applicationDirPath() + "/PostgreSQL/bin" };
    for (int major = 12; major <= 20; ++major)
        folders << QString("/usr/lib/postgresql/%1/bin").arg(major);
    return folders << "/usr/local/bin" << "/usr/bin";
}

QCoro::Task<std::optional<PostgreSQLToolchain>> PostgreSQLToolchain::locate(std::optional<int> minimumMajor,
                                                                            std::stop_token stop, QStringList folders)
{
    for (const QString &folder : folders) {
        const PostgreSQLToolchain tools { folder + "/pg_dump", folder + "/psql" };
        if (!isExecutableFile(tools.pgDump) || !isExecutableFile(tools.psql))
            continue;
        if (!minimumMajor || (co_await pgDumpMajorVersion(tools.pgDump, stop)).value_or(*minimumMajor) >= *minimumMajor)
            co_return tools;
    }
    co_return std::nullopt;
}

#include "connections/ssh/SSHConfigResolver.h"

#include "platform/waiting/Await.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"
#include "platform/process/ChildProcess.h"

#include <QFile>
#include <QRegularExpression>

namespace {

const QRegularExpression blanks("[ \\t]+");

std::optional<qint64> integerOf(const std::optional<QString> &text)
{
    bool isNumber = false;
    const qint64 number = text.value_or("").toLongLong(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

/// Nothing unless the bytes are UTF-8.
std::optional<QStringList> trimmedLines(const QByteArray &bytes)
{
    if (!bytes.isValidUtf8())
        return std::nullopt;
    QStringList lines = QString::fromUtf8(bytes).split('\n');
    for (QString &line : lines)
        line = line.trimmed();
    return lines;
}

QList<SSHConfigEntry> entriesOfHostLine(const QString &patterns)
{
    QList<SSHConfigEntry> entries;
    for (const QString &pattern : patterns.split(blanks, Qt::SkipEmptyParts)) {
        if (!pattern.contains('*') && !pattern.contains('?') && !pattern.startsWith('!'))
            entries.append({ .host = pattern });
    }
    return entries;
}

/// The client tries one after the other, and where nothing is configured it names every kind of key there is.
std::optional<QString> identityFileIn(const QStringList &lines)
{
    QStringList paths;
    for (const QString &line : lines) {
        if (line.startsWith("identityfile "))
            paths.append(expandTilde(line.section(' ', 1)));
    }
    const auto existing = std::ranges::find_if(paths, [](const QString &path) { return QFile::exists(path); });
    if (existing != paths.end())
        return *existing;
    return paths.isEmpty() ? std::nullopt : std::optional(paths.constFirst());
}

void applySetting(SSHConfigEntry &entry, const QString &keyword, const QString &value)
{
    if (keyword == "hostname")
        entry.hostname = value;
    else if (keyword == "port")
        entry.port = integerOf(value);
    else if (keyword == "user")
        entry.user = value;
    else if (keyword == "identityfile" && !entry.identityFile)
        entry.identityFile = expandTilde(value);
}

}

namespace SSHConfigResolver {

QList<SSHConfigEntry> parseConfigFile(const QString &path)
{
    QFile file(expandTilde(path));
    const auto lines = file.open(QIODevice::ReadOnly) ? trimmedLines(file.readAll()) : std::nullopt;
    if (!lines) {
        logInfo("SSHConfigParser", "No SSH config found at " + file.fileName());
        return {};
    }
    static const QRegularExpression setting(R"(^([^# \t]+)[ \t]+=?[ \t]*(.*)$)");
    QList<SSHConfigEntry> entries, block;
    for (const QString &line : *lines) {
        const QRegularExpressionMatch match = setting.match(line);
        const QString keyword = match.captured(1).toLower(), value = match.captured(2);
        if (keyword == "host" || keyword == "match")
            entries += std::exchange(block, entriesOfHostLine(keyword == "host" ? value : ""));
        for (SSHConfigEntry &entry : block)
            applySetting(entry, keyword, value);
    }
    return entries + block;
}

QCoro::Task<std::optional<SSHResolvedConfig>> resolve(QString hostname)
{
    const ChildProcess ssh { .executable = "/usr/bin/ssh",
                             .arguments = { "-G", "--", hostname },
                             .timeout = std::chrono::seconds(5) };
    try {
        const ChildProcess::Result result = co_await asTask(ssh.run());
        if (result.exitCode == 0)
            co_return parseResolvedConfig(result.standardOutput);
        logError("SSHConfigResolver", QString("ssh -G exited with status %1").arg(result.exitCode));
    } catch (const ChildProcessError &error) {
        logError("SSHConfigResolver", "Failed to run ssh -G: " + error.message());
    }
    co_return std::nullopt;
}

std::optional<SSHResolvedConfig> parseResolvedConfig(const QByteArray &output)
{
    const QStringList lines = trimmedLines(output).value_or(QStringList());
    const auto first = [&lines](const QString &key) -> std::optional<QString> {
        const auto found = std::ranges::find_if(lines, [&](const QString &line) { return line.startsWith(key + ' '); });
        return found == lines.end() ? std::nullopt : std::optional(found->mid(key.size() + 1));
    };
    const auto hostname = first("hostname");
    if (!hostname)
        return std::nullopt;
    return SSHResolvedConfig {
        .hostname = *hostname,
        .port = integerOf(first("port")).value_or(22),
        .user = first("user").value_or(qEnvironmentVariable("USER")),
        .identityFile = identityFileIn(lines),
        .proxyJump = first("proxyjump"),
        .proxyCommand = first("proxycommand"),
    };
}

}

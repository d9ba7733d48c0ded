#include "drift/check/fix/ResolvedCommand.h"

#include "drift/check/ProjectEnvironment.h"
#include "drift/check/fix/FixAuditLog.h"
#include "platform/waiting/Await.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/process/ChildProcess.h"
#include "platform/process/Shell.h"
#include "platform/text/Redaction.h"

#include <QDir>
#include <QRegularExpression>
#include <csignal>

static constexpr auto rawValues(PackageManager) { return std::array { "npm", "pnpm", "yarn", "bun" }; }

static QString runnerOf(PackageManager manager)
{
    switch (manager) {
    case PackageManager::npm: return "npx";
    case PackageManager::pnpm: return "pnpm exec";
    case PackageManager::yarn: return "yarn exec";
    case PackageManager::bun: return "bunx";
    }
}

PackageManager detectPackageManager(const QString &folder)
{
    using enum PackageManager;
    static constexpr std::pair<const char *, PackageManager> lockFiles[] {
        { "bun.lockb", bun },  { "bun.lock", bun },          { "pnpm-lock.yaml", pnpm },
        { "yarn.lock", yarn }, { "package-lock.json", npm },
    };
    QDir current(QDir::cleanPath(folder));
    do {
        for (const auto &[name, manager] : lockFiles) {
            if (current.exists(name))
                return manager;
        }
    } while (current.cdUp());

    try {
        const Json manifest = parseJson(readProjectFile(folder + "/package.json").value_or("{}"));
        const QString named = manifest.value("packageManager", QString());
        return fromRawValue<PackageManager>(named.section('@', 0, 0).toLower()).value_or(npm);
    } catch (const std::exception &) {
        return npm;
    }
}

ResolvedCommand::ResolvedCommand(QString commandTemplate, QString workingDirectory)
    : displayString(commandTemplate.replace("{runner}", runnerOf(detectPackageManager(workingDirectory)))),
      workingDirectory(std::move(workingDirectory))
{
}

QString CommandResult::failureMessage() const
{
    if (wasStopped)
        return standardError;
    const QString said = (standardOutput.trimmed() + '\n' + standardError.trimmed()).trimmed();
    return said.isEmpty() ? "Command failed with exit code " + QString::number(exitCode) : said;
}

/// A line on standard error. What stands above it is not the command's doing: an interactive shell complains there, in
/// the user's language, that it has no terminal.
constexpr char beginning[] = "The command begins.\n";

static QByteArray saidByCommand(const QByteArray &standardError)
{
    const qsizetype mark = standardError.indexOf(beginning);
    return mark < 0 ? standardError : standardError.sliced(mark + qstrlen(beginning));
}

static QString shownOutput(const QByteArray &bytes)
{
    constexpr qsizetype longestHalf = 500'000;
    const QString text = maskSecrets(stripANSIEscapes(QString::fromUtf8(bytes)));
    return text.size() <= 2 * longestHalf ? text : text.first(longestHalf) + "\n…\n" + text.last(longestHalf);
}

QCoro::Task<CommandResult> execute(ResolvedCommand command, std::stop_token stop, std::chrono::seconds timeLimit)
{
    // Half a migration is worse than a long log.
    constexpr qsizetype outputLimit = 256 << 20;

    const QString shellPath = userShell();
    const auto output = std::make_shared<QByteArray>();
    const ChildProcess shell {
        .executable = shellPath,
        // The start-up files bring the user's version managers, and may change the folder.
        .arguments = { "-i", "-l", "-c",
                       forgettingVariables(shellPath) + "printf " + shellQuoted(beginning) + " >&2; cd "
                           + shellQuoted(command.workingDirectory) + " && " + command.displayString },
        .environment = projectEnvironment({}),
        .timeout = timeLimit,
        .workingDirectory = command.workingDirectory,
        .stdoutLimit = outputLimit,
        .stderrLimit = outputLimit,
        .onStdoutChunk = [output](QByteArrayView chunk) { output->append(chunk); },
    };
    CommandResult result;
    try {
        const ChildProcess::Result ended = co_await asTask(shell.run(stop));
        result = { ended.exitCode, shownOutput(*output), shownOutput(saidByCommand(ended.standardError)) };
    } catch (const ChildProcessError &error) {
        if (error.kind() == ChildProcessError::Kind::launchFailed)
            throw;
        const QString reason = error.kind() == ChildProcessError::Kind::timedOut
            ? QString("The command did not end within %1 seconds and was stopped.").arg(timeLimit.count())
            : error.isCancellation() ? "The command was stopped before its end."
                                     : error.message();
        result = { 128 + SIGTERM, shownOutput(*output), reason, true };
    }
    appendFixAuditEntry(command, result);
    co_return result;
}

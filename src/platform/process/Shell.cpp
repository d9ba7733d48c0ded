#include "platform/process/Shell.h"

#include "platform/process/CLIProcess.h"

#include <QFileInfo>
#include <QRegularExpression>

/// zsh and bash are asked in ways that pass over an alias or a function of the same name.
static QString lookupCommand(const QString &shell)
{
    const QString name = QFileInfo(shell).fileName();
    return name == "zsh" ? "whence -p " : name == "bash" ? "type -P " : "command -v ";
}

QString shellQuoted(QString text)
{
    // To fish a backslash has a meaning also between the quotes.
    static const QRegularExpression special(R"(([\\']))");
    return '\'' + text.replace(special, R"('\\1')") + '\'';
}

QString userShell()
{
    const QString shell = qEnvironmentVariable("SHELL");
    return shell.startsWith('/') && isExecutableFile(shell) ? shell : "/bin/bash";
}

bool isExecutableFile(const QString &path)
{
    const QFileInfo file(path);
    return file.isFile() && file.isExecutable();
}

QCoro::Task<std::optional<QString>> findInLoginShell(QString program, std::stop_token stop,
                                                     std::optional<QString> workingDirectory,
                                                     QProcessEnvironment environment)
{
    const QString shell = userShell();
    const ChildProcess lookup { .executable = shell,
                                .arguments = { "-lic", lookupCommand(shell) + shellQuoted(program) },
                                .environment = environment,
                                .timeout = std::chrono::seconds(10),
                                .workingDirectory = workingDirectory,
                                .stdoutLimit = 65536 };
    const auto result = co_await runCLIProcess(lookup, stop);
    // Start-up files may print anything before the answer.
    QString path;
    for (const QString &line : stripANSIEscapes(result.standardOutput).split(QRegularExpression("\\R"))) {
        if (line.trimmed().startsWith('/'))
            path = line.trimmed();
    }
    if (result.exitCode != 0 || !isExecutableFile(path))
        co_return std::nullopt;
    co_return path;
}

QString stripANSIEscapes(QString text)
{
    static const QRegularExpression escape(R"(\x1B\][^\x07]*?(?:\x07|\x1B\\)|\x1B\[[0-?]*[ -/]*[@-~])");
    return text.remove(escape);
}

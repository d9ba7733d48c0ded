#include "ai/service/providers/CLIProvider.h"

#include "ai/service/AIError.h"
#include "ai/service/providers/CLIStreamDecoder.h"
#include "platform/waiting/Await.h"
#include "platform/files/Files.h"
#include "platform/process/CLIProcess.h"
#include "platform/process/Shell.h"
#include "platform/text/Characters.h"

#include <QCoreApplication>
#include <QDir>
#include <QRegularExpression>
#include <QTemporaryDir>

using namespace std::chrono_literals;

namespace {

/// A child of the application, so that its folder goes even when quitting leaves the run unfinished.
struct AnswerRun final : QObject {
    AnswerRun() : QObject(QCoreApplication::instance()) { }

    QTemporaryDir folder { QDir::tempPath() + "/brindle-cli-XXXXXX" };
};

QStringList requiredOptions(CLIProviderKind kind)
{
    if (kind == CLIProviderKind::claude) {
        return { "--safe-mode",
                 "--output-format",
                 "--tools",
                 "--strict-mcp-config",
                 "--no-session-persistence",
                 "--system-prompt",
                 "--model",
                 "--include-partial-messages" };
    }
    return { "--ephemeral", "--sandbox", "--ignore-user-config", "--ignore-rules", "--skip-git-repo-check", "--cd",
             "--model",     "--json" };
}

}

CLIProvider::CLIProvider(CLIProviderKind kind, QString model, QString manualPath, std::chrono::milliseconds timeout)
    : m_kind(kind),
      m_model(std::move(model)),
      m_manualPath(manualPath.trimmed()),
      m_timeout(timeout)
{
}

QCoro::Task<QString> CLIProvider::streamCompletion(QString prompt, QString systemPrompt, SnapshotHandler onSnapshot,
                                                   std::stop_token stop) const
{
    ChildProcess program = co_await findProgram(stop);
    if (const auto found = co_await inspect(program, stop); !found.isAvailable)
        throw CLIProviderError::unsupportedCLI(*found.message);

    const auto run = std::make_unique<AnswerRun>();
    if (!run->folder.isValid())
        throw FileError("Could not create a temporary folder: " + run->folder.errorString());
    prepareAnswer(program, prompt, systemPrompt, run->folder.path());

    CLIStreamDecoder decoder(m_kind);
    const auto decode = [&](const QByteArray &chunk) {
        const QStringList snapshots = decoder.append(chunk);
        if (!snapshots.isEmpty() && !stop.stop_requested())
            onSnapshot(snapshots.last());
    };
    // These events are posted before the one that ends the run, so all arrive while this coroutine waits.
    program.onStdoutChunk = [&](QByteArrayView chunk) {
        QMetaObject::invokeMethod(run.get(), std::bind(decode, chunk.toByteArray()), Qt::QueuedConnection);
    };
    try {
        co_return decoder.finish(co_await asTask(program.run(stop)));
    } catch (const ChildProcessError &error) {
        const CLIProviderError failure(error, m_timeout, decoder.lastComplaint(error.detail()));
        if (error.kind() == ChildProcessError::Kind::timedOut)
            throw AIError::timedOut(failure);
        throw failure;
    }
}

QCoro::Task<CLIProviderStatus> CLIProvider::status() const
{
    try {
        co_return co_await inspect(co_await findProgram({}), {});
    } catch (const std::exception &error) {
        co_return CLIProviderStatus { .message = errorMessage(error) };
    }
}

std::optional<QString> CLIProvider::validatedModel(const QString &model)
{
    static const QRegularExpression controlCharacter(R"([\p{Cc}\p{Cf}])");
    const QString name = model.trimmed();
    if (characterCount(name) > 256 || name.contains(controlCharacter))
        throw CLIProviderError::invalidModel();
    return name.isEmpty() ? std::nullopt : std::optional(name);
}

QCoro::Task<ChildProcess> CLIProvider::findProgram(std::stop_token stop) const
{
    QString path = m_manualPath;
    if (path.isEmpty())
        path = (co_await findInLoginShell(rawValue(m_kind), stop)).value_or("");
    if (!path.startsWith('/') || !isExecutableFile(path))
        throw CLIProviderError::executableNotFound(displayName(m_kind));

    const QFileInfo file(path);
    ChildProcess program { file.canonicalFilePath() };
    // A version manager keeps `node` beside the link to the program, and on no PATH but the shell's.
    program.environment.insert("PATH", file.path() + ':' + program.environment.value("PATH", "/usr/bin:/bin"));
    co_return program;
}

QCoro::Task<CLIProviderStatus> CLIProvider::inspect(ChildProcess program, std::stop_token stop) const
{
    program.timeout = 10s;
    program.stdoutLimit = program.stderrLimit = 65536;
    program.arguments = QStringList { "--version" };
    const auto version = co_await runCLIProcess(program, stop);
    program.arguments = m_kind == CLIProviderKind::claude ? QStringList { "--help" } : QStringList { "exec", "--help" };
    const auto help = co_await runCLIProcess(program, stop);

    CLIProviderStatus status { .path = program.executable };
    const QString versionText = QString::fromUtf8(version.standardOutput + version.standardError).trimmed();
    if (version.exitCode == 0 && !versionText.isEmpty())
        status.version = versionText;

    const QString helpText = QString::fromUtf8(help.standardOutput + help.standardError);
    QStringList missing = requiredOptions(m_kind);
    missing.removeIf([&helpText](const QString &option) { return helpText.contains(option); });
    status.isAvailable = help.exitCode == 0 && missing.isEmpty();
    if (!status.isAvailable) {
        status.message = displayName(m_kind)
            + (help.exitCode != 0 ? " could not be inspected" : " is missing required options: " + missing.join(", "))
            + ". Update the CLI and try again.";
    }
    co_return status;
}

void CLIProvider::prepareAnswer(ChildProcess &program, const QString &prompt, const QString &systemPrompt,
                                const QString &emptyFolder) const
{
    const auto model = validatedModel(m_model);
    program.timeout = m_timeout;
    program.stdoutLimit = 4 << 20;
    // With these words in front, a prompt that begins with "/" is no command.
    const QString request = "User request:\n" + prompt;
    if (m_kind == CLIProviderKind::claude) {
        program.arguments = QStringList { "--safe-mode",
                                          "-p",
                                          "--output-format",
                                          "stream-json",
                                          "--tools",
                                          "",
                                          "--strict-mcp-config",
                                          "--no-session-persistence",
                                          "--system-prompt",
                                          systemPrompt,
                                          "--include-partial-messages",
                                          "--verbose" };
        if (model)
            program.arguments << "--model" << *model;
        program.standardInput = request.toUtf8();
        // Even without tools it would send every file that the prompt names as @path.
        program.environment.insert("CLAUDE_CODE_DISABLE_ATTACHMENTS", "1");
        // Endless retries would let the time limit hide the reason.
        program.environment.insert("CLAUDE_CODE_MAX_RETRIES", "2");
    } else {
        program.arguments
            = QStringList { "exec",           "--ephemeral",           "--sandbox", "read-only", "--ignore-user-config",
                            "--ignore-rules", "--skip-git-repo-check", "-C",        emptyFolder };
        // The read-only sandbox would still run the model's commands and send back what they read.
        program.arguments << "--disable" << "shell_tool" << "--disable" << "view_image" << "-c"
                          << "web_search=\"disabled\"" << "--disable" << "unbounded_connection_retries";
        if (model)
            program.arguments << "-m" << *model;
        program.arguments << "--json" << "-";
        program.standardInput = ("System instructions:\n" + systemPrompt + "\n\n" + request).toUtf8();
    }
}

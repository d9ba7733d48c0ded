#pragma once

#include "ai/service/providers/AIProvider.h"
#include "ai/service/providers/CLIProviderKind.h"
#include "platform/process/ChildProcess.h"

/// Answers through an AI program that the user has installed, run without any of its tools: a prompt holds text from
/// the database, which must not make it read a file or run a command.
class CLIProvider final : public AIProvider {
public:
    /// Without a model the program chooses; without a path it is looked for in the login shell.
    CLIProvider(CLIProviderKind kind, QString model, QString manualPath,
                std::chrono::milliseconds timeout = std::chrono::seconds(120));

    QCoro::Task<QString> streamCompletion(QString prompt, QString systemPrompt, SnapshotHandler onSnapshot,
                                          std::stop_token stop) const override;

    /// Finds and inspects the program. Every failure is a status.
    QCoro::Task<CLIProviderStatus> status() const;

    /// Trimmed; nothing for the program's default. Throws CLIProviderError.
    static std::optional<QString> validatedModel(const QString &model);

private:
    /// With its executable and environment.
    QCoro::Task<ChildProcess> findProgram(std::stop_token stop) const;
    QCoro::Task<CLIProviderStatus> inspect(ChildProcess program, std::stop_token stop) const;
    void prepareAnswer(ChildProcess &program, const QString &prompt, const QString &systemPrompt,
                       const QString &emptyFolder) const;

    CLIProviderKind m_kind;
    QString m_model;
    QString m_manualPath;
    std::chrono::milliseconds m_timeout;
};

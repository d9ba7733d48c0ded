#pragma once

#include <QCoroTask>
#include <QString>
#include <chrono>
#include <optional>
#include <stop_token>

enum class PackageManager { npm, pnpm, yarn, bun };

/// By the nearest lock file in the folder or above it, else by the folder's package.json; npm when nothing tells.
PackageManager detectPackageManager(const QString &folder);

/// An ORM's fix or pull command, made ready for one project.
struct ResolvedCommand {
    /// "{runner}" in the template stands for what starts a program of the project's packages.
    ResolvedCommand(QString commandTemplate, QString workingDirectory);

    /// What is shown is what is run.
    QString displayString;
    QString workingDirectory;
};

/// Its texts are free of credentials.
struct CommandResult {
    /// Why a command whose exit code is not 0 has failed.
    QString failureMessage() const;

    int exitCode = 0;
    QString standardOutput;
    QString standardError;
    /// It was ended by us, and `standardError` says why.
    bool wasStopped = false;
};

/// Runs the command in the user's login shell and enters it in the audit log. At a stop or the
/// time limit it is ended with all its children. Throws only when nothing has run.
QCoro::Task<CommandResult> execute(ResolvedCommand command, std::stop_token stop = {},
                                   std::chrono::seconds timeLimit = std::chrono::seconds(120));

#pragma once

#include <QCoroTask>
#include <QProcessEnvironment>
#include <optional>
#include <stop_token>

/// The text as one single-quoted word of a POSIX shell or fish.
QString shellQuoted(QString text);

/// $SHELL; /bin/bash when that names no program.
QString userShell();

/// A regular file, or a link to one, that may be run.
bool isExecutableFile(const QString &path);

/// Where the user's own terminal would find a program, links unresolved. A desktop program's PATH lacks what the
/// shell's start-up files add, version managers above all. Nothing when there is none; throws CLIProviderError.
QCoro::Task<std::optional<QString>>
findInLoginShell(QString program, std::stop_token stop = {}, std::optional<QString> workingDirectory = {},
                 QProcessEnvironment environment = QProcessEnvironment::systemEnvironment());

/// Without the sequences that colour a terminal's text or set its title.
QString stripANSIEscapes(QString text);

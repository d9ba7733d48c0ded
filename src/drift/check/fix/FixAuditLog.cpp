#include "drift/check/fix/FixAuditLog.h"

#include "drift/check/fix/ResolvedCommand.h"
#include "platform/Log.h"
#include "platform/Timestamp.h"
#include "platform/text/Characters.h"

#include <QDir>

void appendFixAuditEntry(const QString &entry)
{
    const QString time = iso8601Text(std::chrono::floor<std::chrono::seconds>(currentTimestamp()));
    const QByteArray line = (time + ' ' + entry + '\n').toUtf8();
    QDir::home().mkpath(".brindle");
    QFile log(QDir::home().filePath(".brindle/fix-audit.log"));
    if (!log.open(QIODevice::Append | QIODevice::Unbuffered, QFile::ReadOwner | QFile::WriteOwner)
        || log.write(line) != line.size())
        logError("Drift", "Cannot write the fix audit log: " + log.errorString());
}

void appendFixAuditEntry(const ResolvedCommand &command, const CommandResult &result)
{
    constexpr int mostCharacters = 500;
    appendFixAuditEntry(QString(R"(cmd="%1" cwd="%2" exit=%3 stdout="%4" stderr="%5")")
                            .arg(command.displayString, command.workingDirectory, QString::number(result.exitCode),
                                 firstCharacters(result.standardOutput, mostCharacters),
                                 firstCharacters(result.standardError, mostCharacters)));
}

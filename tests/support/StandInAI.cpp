#include "support/StandInAI.h"

#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/process/Shell.h"
#include "support/TestRun.h"

#include <QFile>

StandInAI::StandInAI() : m_folder(TestRun::makeFolder()), m_realShell(qgetenv("SHELL"))
{
    qputenv("SHELL", writeScript("shell", "PATH=" + shellQuoted(m_folder) + "; eval \"$2\"").toUtf8());
}

StandInAI::~StandInAI() { qputenv("SHELL", m_realShell); }

QString StandInAI::install(const QString &name, const QString &script, const QString &help)
{
    const QString allOptions = "--safe-mode --output-format --tools --strict-mcp-config --no-session-persistence "
                               "--system-prompt --model --include-partial-messages --ephemeral --sandbox "
                               "--ignore-user-config --ignore-rules --skip-git-repo-check --cd --json";
    return writeScript(name,
                       QString(R"(cd %1
case "$*" in
--version) echo 1.2.3; exit;;
--help | 'exec --help') echo %2; exit;;
esac
printf '%s\0' "$@" > arguments
cat > input
%3)")
                           .arg(shellQuoted(m_folder), shellQuoted(help.isEmpty() ? allOptions : help), script));
}

QStringList StandInAI::arguments() const
{
    return QString::fromUtf8(QByteArrayView(readFile(m_folder + "/arguments").value()).chopped(1)).split(QChar(0));
}

QString StandInAI::input() const { return read("input"); }

QString StandInAI::read(const QString &fileName) const
{
    return readFile(m_folder + '/' + fileName).value_or("").trimmed();
}

QString StandInAI::writeScript(const QString &name, const QString &text)
{
    const QString path = m_folder + '/' + name;
    writeFileAtomically(path, "#!/bin/sh\n" + text.toUtf8() + '\n');
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return path;
}

QByteArray openAIEvent(const QString &piece)
{
    return R"(data: {"choices":[{"delta":{"content":)" + jsonBytes(piece) + "}}]}\n\n";
}

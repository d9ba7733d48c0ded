#include "drift/check/ProjectEnvironment.h"

#include "platform/process/Shell.h"
#include "wire/ConnectRecords.h"

#include <QFileInfo>
#include <QRegularExpression>

QProcessEnvironment projectEnvironment(const QProcessEnvironment &variables)
{
    auto environment = QProcessEnvironment::systemEnvironment();
    for (const QString &name : environmentVariableNames)
        environment.remove(name);
    environment.insert(variables);
    return environment;
}

QString commandUnder(const QProcessEnvironment &variables, const QString &command)
{
    static const QRegularExpression plain(R"(\A[\w.:/-]+\z)");
    // Each command of a chain needs them. What is quoted is no chain.
    static const QRegularExpression start(R"((?:\\.|'[^']*')(*SKIP)(*FAIL)|\A| && )");
    QString assignments;
    for (const QString &name : environmentVariableNames) {
        if (const QString value = variables.value(name); variables.contains(name))
            assignments += name + '=' + (value.contains(plain) ? value : shellQuoted(value)) + ' ';
    }
    QString result;
    qsizetype end = 0;
    for (const auto &match : start.globalMatch(command)) {
        result += command.sliced(end, match.capturedEnd() - end) + assignments;
        end = match.capturedEnd();
    }
    return result + command.sliced(end);
}

QString forgettingVariables(const QString &shell)
{
    // Without -g fish would erase the user's universal variables, and for ever. `brin` brings those along anyway.
    return (QFileInfo(shell).fileName() == "fish" ? "set -eg " : "unset ") + environmentVariableNames.join(' ') + "; ";
}

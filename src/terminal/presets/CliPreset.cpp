#include "terminal/presets/CliPreset.h"

#include "platform/UUID.h"
#include "platform/process/Shell.h"

#include <QDir>
#include <QRegularExpression>
#include <unistd.h>

namespace {

QString shellWord(const QString &word)
{
    static const QRegularExpression harmless(R"(\A[A-Za-z0-9._/=:@,+-]+\z)");
    return harmless.match(word).hasMatch() ? word : shellQuoted(word);
}

QString shellJoin(QStringList words)
{
    std::ranges::transform(words, words.begin(), shellWord);
    return words.join(' ');
}

/// Where TMPDIR names nothing, Qt would take the working folder.
QDir temporaryFolder() { return QDir::tempPath().isEmpty() ? QDir("/tmp") : QDir::temp(); }

/// `dockerOptions` count only where there is a container.
QString commandLine(const Connection &connection, const QStringList &dockerOptions, const QStringList &words)
{
    if (!hasContainer(connection))
        return shellJoin(words);
    return shellJoin(QStringList { "docker", "exec" } + dockerOptions
                     + QStringList { "-e", terminalMarkVariable, "-it", *connection.dockerContainer } + words);
}

/// `wordsFor` gets the path at which the client finds the file.
CliPresetResult commandWithFile(const Connection &connection, const QString &nameForm, const QString &content,
                                const std::function<QStringList(const QString &)> &wordsFor)
{
    const auto newName = [&nameForm] { return nameForm.arg(uuidText(QUuid::createUuid())); };
    CredentialsFile file { temporaryFolder().filePath("brindle-" + newName()), content,
                           connection.dockerContainer.value_or("") };
    if (!file.container.isEmpty())
        file.pathInContainer = "/tmp/bn-" + newName();
    // The copy belongs to root.
    return { commandLine(connection, { "-u", "root" },
                         wordsFor(file.container.isEmpty() ? file.path : file.pathInContainer)),
             file };
}

QString psqlCommand(const TerminalLogin &login, const QProcessEnvironment &terminal)
{
    // Names only, and only those that are set: Podman refuses others.
    QStringList passedOn;
    for (const char *name : { "PGUSER", "PGDATABASE", "PGPASSWORD" }) {
        if (terminal.contains(name))
            passedOn << "-e" << name;
    }
    QStringList moved;
    const QProcessEnvironment now = login.environment();
    for (const QString name : { "PGHOST", "PGHOSTADDR", "PGPORT" }) {
        if (now.value(name) != terminal.value(name))
            moved << name + '=' + now.value(name);
    }
    const bool hasMoved = !moved.isEmpty() && !hasContainer(login.connection);
    return commandLine(login.connection, passedOn, (hasMoved ? QStringList("env") + moved : QStringList()) << "psql");
}

CliPresetResult mongoshCommand(const TerminalLogin &login, const QProcessEnvironment &terminal)
{
    static const QString command = R"(mongosh "$BRINDLE_MONGO_URI")";
    constexpr auto name = "BRINDLE_MONGO_URI";
    if (!hasContainer(login.connection) && login.environment().value(name) == terminal.value(name))
        return { command };
    return commandWithFile(login.connection, "mongosh-%1", login.mongoURI(), [](const QString &path) {
        return QStringList { "sh", "-c", "BRINDLE_MONGO_URI=$(cat " + shellWord(path) + "); exec " + command };
    });
}

}

CliPresetResult makeCommand(CliPreset preset, const TerminalLogin &login, const QProcessEnvironment &terminal)
{
    switch (preset) {
    case CliPreset::psql: return { psqlCommand(login, terminal) };
    case CliPreset::mysql:
        return commandWithFile(login.connection, "mysql-%1.cnf", login.mySQLOptionFile(),
                               [](const QString &path) { return QStringList { "mysql", "--defaults-file=" + path }; });
    case CliPreset::mongosh: return mongoshCommand(login, terminal);
    case CliPreset::redisCli: return { bareCommand(preset, login.connection) };
    }
}

QString bareCommand(CliPreset preset, const Connection &connection)
{
    return commandLine(connection, {}, { rawValue(preset) });
}

void removeLeftOverCredentialsFiles()
{
    const QStringList names { "brindle-mysql-*", "brindle-mongosh-*" };
    for (const QFileInfo &file : temporaryFolder().entryInfoList(names, QDir::Files, QDir::Unsorted)) {
        if (file.ownerId() == geteuid())
            QFile::remove(file.filePath());
    }
}

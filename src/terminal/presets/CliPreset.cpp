/*
 * Builds the line that starts a database client in the user's shell, and describes the file that
 * brings the client its login. makeCommand() writes nothing: the file must be put in place before
 * the line is typed. For a connection with a container the client runs through docker exec. The
 * file's name carries this process's number, by which removeLeftOverCredentialsFiles() tells
 * whether its owner still runs.
 */
#include "terminal/presets/CliPreset.h"

#include "platform/UUID.h"
#include "platform/process/Shell.h"

#include <QDir>
#include <QRegularExpression>
#include <unistd.h>

namespace {

QString shellWord(const QString &word)
{
    // An empty word is quoted too, since the pattern wants at least one character; \z, unlike $,
    // also refuses a line feed at the end.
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
    // -e with a bare name hands on the value from docker's own environment, so the value does not
    // show in the line.
    return shellJoin(QStringList { "docker", "exec" } + dockerOptions
                     + QStringList { "-e", terminalMarkVariable, "-it", *connection.dockerContainer } + words);
}

/// With the number of this process, which tells others whose file it is.
QString newName(const QString &form)
{
    return form.arg(uuidText(QUuid::createUuid()) + '-' + QString::number(getpid()));
}
QString newPath(const QString &nameForm) { return temporaryFolder().filePath("brindle-" + newName(nameForm)); }

/// `wordsFor` gets the path at which the client finds the file.
CliPresetResult commandWithFile(const Connection &connection, const QString &nameForm, const QString &content,
                                const std::function<QStringList(const QString &)> &wordsFor)
{
    CredentialsFile file { newPath(nameForm), content, connection.dockerContainer.value_or("") };
    if (!file.container.isEmpty())
        file.pathInContainer = "/tmp/bn-" + newName(nameForm);
    // The copy belongs to root.
    return { commandLine(connection, { "-u", "root" },
                         wordsFor(file.container.isEmpty() ? file.path : file.pathInContainer)),
             file };
}

CliPresetResult psqlCommand(const TerminalLogin &login)
{
    // Unset first, so that values of another connection do not survive where this login sets none.
    QString variables = "unset PGHOSTADDR PGPASSWORD PGSERVICE\n";
    // Names only, and only those that are set: Podman refuses others.
    QStringList passedOn;
    const QProcessEnvironment environment = login.environment();
    for (const QString &name : environment.keys()) {
        variables += "export " + name + '=' + shellQuoted(environment.value(name)) + '\n';
        if (QStringList { "PGUSER", "PGDATABASE", "PGPASSWORD" }.contains(name))
            passedOn << "-e" << name;
    }
    // Names no container: the shell on this machine reads the file, and docker passes the
    // variables on by name.
    const CredentialsFile file { newPath("psql-%1"), variables, {}, {} };
    const QString client = commandLine(login.connection, passedOn, { "psql" });
    // The inner shell keeps the exports out of the one that the user types in. The client's line
    // is quoted once more, as part of a single argument.
    return { shellJoin({ "sh", "-c", ". " + shellWord(file.path) + "; exec " + client }), file };
}

CliPresetResult mysqlCommand(const TerminalLogin &login)
{
    // The client takes --defaults-file only as its first argument.
    return commandWithFile(login.connection, "mysql-%1.cnf", login.mySQLOptionFile(),
                           [](const QString &path) { return QStringList { "mysql", "--defaults-file=" + path }; });
}

CliPresetResult mongoshCommand(const TerminalLogin &login)
{
    // If cat fails, so does the assignment, and mongosh does not start.
    return commandWithFile(login.connection, "mongosh-%1", login.mongoURI(), [](const QString &path) {
        return QStringList {
            "sh", "-c", "BRINDLE_MONGO_URI=$(cat " + shellWord(path) + R"() && exec mongosh "$BRINDLE_MONGO_URI")"
        };
    });
}

}

CliPresetResult makeCommand(CliPreset preset, const TerminalLogin &login)
{
    const DatabaseType type = login.connection.type;
    const CliPresetResult bare { commandLine(login.connection, {}, { rawValue(preset) }), {} };
    switch (preset) {
    case CliPreset::psql: return type == DatabaseType::postgresql ? psqlCommand(login) : bare;
    case CliPreset::mysql: return type == DatabaseType::mysql ? mysqlCommand(login) : bare;
    case CliPreset::mongosh: return type == DatabaseType::mongodb ? mongoshCommand(login) : bare;
    case CliPreset::redisCli: return bare;
    }
}

void removeLeftOverCredentialsFiles()
{
    const QStringList names { "brindle-psql-*", "brindle-mysql-*", "brindle-mongosh-*" };
    for (const QFileInfo &file : temporaryFolder().entryInfoList(names, QDir::Files, QDir::Unsorted)) {
        // A name that ends in -4711.cnf gives 4711. If /proc/4711 exists, even for a newer process
        // with that number, the file stays until a later call.
        const QString process = file.completeBaseName().section('-', -1);
        if (file.ownerId() == geteuid() && !QFile::exists("/proc/" + process))
            QFile::remove(file.filePath());
    }
}

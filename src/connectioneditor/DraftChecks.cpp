#include "connectioneditor/DraftChecks.h"

#include "model/connection/PastedURL.h"
#include "platform/files/Folders.h"

#include <QDir>
#include <QFileInfo>

namespace {

bool isBlank(const QString &text) { return text.trimmed().isEmpty(); }

void checkURL(const ConnectionDraft &draft, FieldMessages &problems)
{
    const bool hasDetails = !draft.isNew || !isBlank(draft.database + draft.filePath);
    if (!isBlank(draft.connectionString) || !hasDetails)
        problems[DraftField::url] = PastedURL::read(draft.connectionString).problem;
}

void checkFile(const ConnectionDraft &draft, FieldMessages &problems)
{
    const QFileInfo file(draft.absoluteFilePath());
    if (file.fileName().isEmpty() || file.isDir())
        problems[DraftField::file] = "Choose a database file.";
    else if (!file.dir().exists())
        problems[DraftField::file] = "This folder does not exist.";
    if (draft.sqliteEncryptionEnabled && draft.sqliteKey.text.isEmpty() && !draft.sqliteKey.isSaved())
        problems[DraftField::sqliteKey] = "Enter the encryption key.";
}

void checkServer(const ConnectionDraft &draft, FieldMessages &problems)
{
    const QStringList hosts = draft.mongoHosts();
    const DraftField hostField = draft.usesMongoURI() ? DraftField::mongoURI
        : hosts.isEmpty()                             ? DraftField::host
                                                      : DraftField::mongoHosts;
    if (draft.usesMongoURI() && !PastedURL::readMongoURI(draft.mongoOverrideURI).connection)
        problems[hostField] = PastedURL::readMongoURI(draft.mongoOverrideURI).problem;
    else if (isBlank(draft.host))
        problems[hostField] = "Enter the server's name or address.";
    else if ((draft.host + hosts.join(',')).contains("://")) // it would be saved with its password
        problems[hostField] = "This is a URL. Paste it on the page “URL”.";
    else if (draft.usesSrv() && (hosts.size() > 1 || hosts.value(0, draft.host).contains(':')))
        problems[hostField] = "SRV takes one host name without a port.";
    else if (!hosts.isEmpty())
        problems[hostField] = portProblem(hosts);

    if (hostField == DraftField::host && !draft.usesSrv())
        problems[DraftField::port] = portProblem(draft.port);
}

void checkTunnel(const ConnectionDraft &draft, FieldMessages &problems)
{
    if (draft.usesSrv() || draft.mongoHosts().size() > 1)
        problems[DraftField::sshTunnel] = "An SSH tunnel leads to one server. Name one host and turn SRV off.";
    if (isBlank(draft.sshHost))
        problems[DraftField::sshHost] = "Enter the SSH server.";
    problems[DraftField::sshPort] = portProblem(draft.sshPort);
    if (isBlank(draft.sshUser))
        problems[DraftField::sshUser] = "Enter the SSH user.";
    const QString keyPath = draft.sshKeyPath.trimmed();
    if (draft.sshAuthMethod == SSHAuthMethod::keyFile && !QFileInfo(expandTilde(keyPath)).isFile())
        problems[DraftField::sshKeyPath]
            = keyPath.isEmpty() ? "Choose a key file." : QString("There is no key file at %1.").arg(keyPath);
}

QString explanation(SSLMode mode, DatabaseType type)
{
    const bool alwaysChecksCertificate = type == DatabaseType::mysql;
    switch (mode) {
    case SSLMode::disable: return "Not encrypted.";
    case SSLMode::prefer:
        return alwaysChecksCertificate ? "Encrypted if the server offers it; its certificate is then checked."
                                       : "Encrypted if the server offers it. Its certificate is not checked.";
    case SSLMode::require:
        if (!alwaysChecksCertificate)
            return "Encrypted. The server's certificate is not checked.";
        [[fallthrough]];
    case SSLMode::verifyCa: return "Encrypted. The server's certificate is checked, but not its name.";
    case SSLMode::verifyFull: return "Encrypted. The server's certificate and its name are checked.";
    }
}

/// What was read from a URL.
QString summary(const ConnectionDraft &draft)
{
    QStringList parts { displayName(draft.dbType) };
    if (draft.isSQLite()) {
        parts.append(draft.filePath);
    } else {
        const QString address = draft.usesSrv() ? draft.host : draft.host + ':' + draft.port;
        parts << draft.user << (draft.mongoHosts().isEmpty() ? address : draft.mongoHostsCSV) << draft.database;
    }
    parts.removeAll(QString());
    return parts.join(" · ");
}

}

FieldMessages problemsOf(const ConnectionDraft &draft)
{
    FieldMessages problems;
    if (draft.useConnectionURL)
        checkURL(draft, problems);
    if (draft.isSQLite())
        checkFile(draft, problems);
    else
        checkServer(draft, problems);
    if (draft.usesTunnel())
        checkTunnel(draft, problems);
    problems.removeIf([](FieldMessages::iterator problem) { return problem->isEmpty(); });
    return problems;
}

FieldMessages notesOn(const ConnectionDraft &draft)
{
    FieldMessages notes { { DraftField::sslMode, explanation(draft.sslMode(), draft.dbType) } };
    if (const QFileInfo file(draft.absoluteFilePath());
        draft.isSQLite() && !isBlank(draft.filePath) && !file.exists() && file.dir().exists())
        notes[DraftField::file] = "A new database is created here when you connect.";
    if (const PastedURL url = PastedURL::read(draft.connectionString); url.connection) {
        QStringList lines { summary(draft), notes.value(DraftField::file) };
        if (!url.unusedParameters.isEmpty())
            lines << "Not used: " + url.unusedParameters.join(", ") + '.';
        lines.removeAll(QString());
        notes[DraftField::url] = lines.join('\n');
    }
    if (draft.dbType == DatabaseType::mysql && isBlank(draft.database))
        notes[DraftField::database] = "Without a database no tables are shown.";
    if (draft.usesMongoURI())
        notes[DraftField::host] = "Set by the connection URI under Advanced.";
    else if (!draft.mongoHosts().isEmpty())
        notes[DraftField::host] = "The first of the hosts under Advanced.";
    return notes;
}

#include "connectioneditor/ConnectionDraft.h"

#include "connections/ssh/SSHConfigResolver.h"
#include "model/connection/PastedURL.h"
#include "net/ThisMachine.h"
#include "platform/files/Folders.h"

#include <QFileInfo>
#include <QUrlQuery>

namespace {

QString defaultUser(DatabaseType type) { return std::array { "postgres", "root", "", "" }.at(size_t(type)); }

QString defaultPortText(DatabaseType type)
{
    return type == DatabaseType::sqlite ? QString() : QString::number(defaultPort(type));
}

std::optional<QString> unlessEmpty(const QString &text) { return text.isEmpty() ? std::nullopt : std::optional(text); }

std::optional<bool> unlessOff(bool isOn) { return isOn ? std::optional(true) : std::nullopt; }

/// The fields of a record that the form has a control for.
constexpr std::tuple editableFields {
    &Connection::name,
    &Connection::type,
    &Connection::host,
    &Connection::port,
    &Connection::user,
    &Connection::database,
    &Connection::filePath,
    &Connection::sqliteEncryptionEnabled,
    &Connection::sslMode,
    &Connection::environment,
    &Connection::sshConfig,
    &Connection::dockerContainer,
    &Connection::requiresTouchID,
    &Connection::connectionString,
    &Connection::mongoHosts,
    &Connection::mongoAuthSource,
    &Connection::mongoAuthMechanism,
    &Connection::mongoReplicaSet,
    &Connection::mongoReadPreference,
    &Connection::mongoWriteConcern,
    &Connection::mongoUseSrv,
    &Connection::mongoTLS,
};

}

ConnectionDraft::ConnectionDraft(const Connection &existing)
    : original(existing),
      isNew(false),
      useConnectionURL(false),
      name(existing.name),
      environment(existing.environment),
      dockerContainer(existing.dockerContainer.value_or("")),
      requiresTouchID(existing.requiresTouchID),
      sqliteEncryptionEnabled(existing.sqliteEncryptionEnabled)
{
    takeAddress(existing);
    if (const auto &ssh = existing.sshConfig) {
        sshEnabled = true;
        sshHost = ssh->host;
        sshPort = QString::number(ssh->port);
        sshUser = ssh->user;
        sshAuthMethod = ssh->authMethod;
        sshKeyPath = ssh->keyPath.value_or(sshKeyPath);
    }
    password = sqliteKey = sshPassword = sshPassphrase = { .keepsStored = true };
    forgetUnusedSecrets();
    // An old record's URI may still hold its password, which saving then moves to the Keychain.
    if (const PastedURL uri = PastedURL::readMongoURI(mongoOverrideURI); uri.connection)
        takeURL(uri, {});

    const QString advancedTexts = dockerContainer + mongoHostsCSV + mongoAuthSource + mongoAuthMechanism
        + mongoReplicaSet + mongoReadPreference + mongoWriteConcern + mongoOverrideURI;
    showAdvanced = requiresTouchID || mongoUseSrv || !advancedTexts.isEmpty();
}

void ConnectionDraft::takeAddress(const Connection &connection)
{
    setType(connection.type);
    if (isSQLite()) {
        filePath = connection.filePath.value_or(connection.database);
        return;
    }
    host = connection.host;
    port = connection.port == 0 ? defaultPortText(dbType) : QString::number(connection.port);
    user = connection.user;
    database = connection.database;
    chosenSSLMode = connection.sslMode;
    mongoHostsCSV = connection.mongoHosts.value_or(QStringList()).join(", ");
    mongoUseSrv = connection.mongoUseSrv.value_or(false);
    mongoTLS = connection.mongoTLS.value_or(false);
    mongoAuthSource = connection.mongoAuthSource.value_or("");
    mongoAuthMechanism = connection.mongoAuthMechanism.value_or("");
    mongoReplicaSet = connection.mongoReplicaSet.value_or("");
    mongoReadPreference = connection.mongoReadPreference.value_or("");
    mongoWriteConcern = connection.mongoWriteConcern.value_or("");
    mongoOverrideURI = connection.connectionString.value_or("");
}

void ConnectionDraft::takeMongoURIOptions(const QString &uri)
{
    mongoTLS = mongoUseSrv;
    for (const auto &[key, value] : QUrlQuery(uri.section('?', 1)).queryItems(QUrl::FullyDecoded)) {
        const QString option = key.toLower();
        if (option == "authsource")
            mongoAuthSource = value;
        else if (option == "authmechanism")
            mongoAuthMechanism = value;
        else if (option == "replicaset")
            mongoReplicaSet = value;
        else if (option == "readpreference")
            mongoReadPreference = value;
        else if (option == "w")
            mongoWriteConcern = value;
        else if (option == "tls" || option == "ssl")
            mongoTLS = value.toLower() == "true";
    }
}

void ConnectionDraft::takeURL(const PastedURL &url, const PastedURL &previous)
{
    // A password goes with the URL that brought it; one that was typed into its own field stays.
    if (!url.password.isEmpty() || password.text == previous.password)
        password.text = url.password;
    if (!url.connection)
        return;
    takeAddress(*url.connection);
    if (isMongo())
        takeMongoURIOptions(mongoOverrideURI);
}

void ConnectionDraft::setType(DatabaseType type)
{
    if (port == defaultPortText(dbType))
        port = defaultPortText(type);
    if (user == defaultUser(dbType))
        user = defaultUser(type);
    dbType = type;
}

void ConnectionDraft::setConnectionString(const QString &url)
{
    const PastedURL pasted = PastedURL::read(url);
    takeURL(pasted, PastedURL::read(connectionString));
    if (pasted.connection && !pasted.namesSSLMode) {
        const bool isSaved = !isNew && dbType == original.type;
        chosenSSLMode = isSaved ? std::optional(original.sslMode) : std::nullopt;
    }
    connectionString = url;
}

void ConnectionDraft::setMongoOverrideURI(const QString &uri)
{
    // Emptying the field is the way to edit what the URI said, its password included.
    takeURL(PastedURL::readMongoURI(uri), {});
    mongoOverrideURI = uri;
}

void ConnectionDraft::setMongoHosts(const QString &hosts)
{
    mongoHostsCSV = hosts;
    if (const QStringList addresses = mongoHosts(); !addresses.isEmpty()) {
        const ServerAddress first = ServerAddress::split(addresses.first());
        host = first.host;
        port = first.port.value_or(defaultPortText(dbType));
    }
}

void ConnectionDraft::takeSSHSettings(const SSHResolvedConfig &settings)
{
    sshHost = settings.hostname;
    sshPort = QString::number(settings.port);
    sshUser = settings.user;
    if (settings.identityFile && QFileInfo(expandTilde(*settings.identityFile)).isFile()) {
        sshKeyPath = *settings.identityFile;
        sshAuthMethod = SSHAuthMethod::keyFile;
    } else if (!qEnvironmentVariableIsEmpty("SSH_AUTH_SOCK")) {
        sshAuthMethod = SSHAuthMethod::agent;
    }
}

void ConnectionDraft::forgetUnusedSecrets()
{
    password.keepsStored &= !isSQLite();
    sqliteKey.keepsStored &= isSQLite() && sqliteEncryptionEnabled;
    // These two share one account, and a key's passphrase must never go to a server as a password.
    sshPassword.keepsStored &= usesTunnel() && sshAuthMethod == SSHAuthMethod::password;
    sshPassphrase.keepsStored &= usesTunnel() && sshAuthMethod == SSHAuthMethod::keyFile;
}

QStringList ConnectionDraft::mongoHosts() const
{
    return isMongo() ? QString(mongoHostsCSV).replace(',', ' ').simplified().split(' ', Qt::SkipEmptyParts)
                     : QStringList();
}

SSLMode ConnectionDraft::sslMode() const
{
    // For MySQL every other mode checks the certificate, and a server as it is installed has signed its own.
    const bool isUnsignedMySQL
        = dbType == DatabaseType::mysql && !usesTunnel() && isOnThisMachine(host.trimmed().toLower());
    return chosenSSLMode.value_or(isUnsignedMySQL ? SSLMode::disable : SSLMode::prefer);
}

QString ConnectionDraft::absoluteFilePath() const
{
    const QString path = filePath.trimmed();
    return path.isEmpty() ? path : QFileInfo(expandTilde(path)).absoluteFilePath();
}

QString ConnectionDraft::defaultName() const
{
    if (isSQLite())
        return QFileInfo(filePath.trimmed()).completeBaseName();
    return unlessEmpty(database.trimmed()).value_or(host.trimmed());
}

ConnectionSecrets ConnectionDraft::typedSecrets() const
{
    return { .password = unlessEmpty(databaseSecret().text), .ssh = unlessEmpty(sshSecret().text) };
}

/// A record of only what the fields of the chosen engine say.
Connection ConnectionDraft::described() const
{
    Connection connection { .name = unlessEmpty(name.trimmed()).value_or(defaultName()),
                            .type = dbType,
                            .environment = environment,
                            .requiresTouchID = requiresTouchID };
    if (isSQLite()) {
        connection.database = defaultName();
        connection.filePath = absoluteFilePath();
        connection.sqliteEncryptionEnabled = sqliteEncryptionEnabled;
        return connection;
    }
    describeServer(connection);
    if (isMongo())
        describeMongoOptions(connection);
    else
        connection.sslMode = sslMode();
    return connection;
}

void ConnectionDraft::describeServer(Connection &connection) const
{
    connection.host = host.trimmed();
    connection.port = usesSrv() ? 0 : port.toLongLong();
    connection.user = user.trimmed();
    connection.database = database.trimmed();
    connection.dockerContainer = unlessEmpty(dockerContainer.trimmed());
    if (!sshEnabled)
        return;
    connection.sshConfig = SSHConfig {
        .host = sshHost.trimmed(),
        .port = sshPort.toLongLong(),
        .user = sshUser.trimmed(),
        .authMethod = sshAuthMethod,
        .keyPath = sshAuthMethod == SSHAuthMethod::keyFile ? std::optional(sshKeyPath.trimmed()) : std::nullopt,
        .agentSocket = original.sshConfig ? original.sshConfig->agentSocket : std::nullopt,
    };
}

void ConnectionDraft::describeMongoOptions(Connection &connection) const
{
    if (mongoHosts().size() > 1)
        connection.mongoHosts = mongoHosts();
    connection.mongoUseSrv = unlessOff(mongoUseSrv);
    if (const auto fromURI = PastedURL::readMongoURI(mongoOverrideURI).connection) {
        connection.connectionString = fromURI->connectionString;
        return;
    }
    connection.mongoTLS = unlessOff(mongoTLS);
    connection.mongoAuthSource = unlessEmpty(mongoAuthSource.trimmed());
    connection.mongoAuthMechanism = unlessEmpty(mongoAuthMechanism);
    connection.mongoReplicaSet = unlessEmpty(mongoReplicaSet.trimmed());
    connection.mongoReadPreference = unlessEmpty(mongoReadPreference);
    connection.mongoWriteConcern = unlessEmpty(mongoWriteConcern);
}

Connection ConnectionDraft::appliedTo(Connection record) const
{
    const Connection edited = described();
    const Connection untouched = ConnectionDraft(record).described();
    // With another engine or URI, what the record held beside the form's fields means nothing any more.
    const bool replacesAll = isNew || edited.type != record.type || edited.connectionString != record.connectionString;
    const auto takeIfChanged = [&](auto field) {
        if (replacesAll || edited.*field != untouched.*field)
            record.*field = edited.*field;
    };
    // The mark protects one file, such as that of the demo, and no field shows it.
    if (edited.type != record.type || edited.filePath != untouched.filePath)
        record.isReadOnly = false;
    std::apply([&](auto... fields) { (takeIfChanged(fields), ...); }, editableFields);
    if (edited.filePath != untouched.filePath)
        record.fileBookmark.reset();
    // The form promises a new database here, and only a first connect makes one.
    if (isSQLite() && !QFileInfo::exists(absoluteFilePath()))
        record.lastConnectedAt.reset();
    return record;
}

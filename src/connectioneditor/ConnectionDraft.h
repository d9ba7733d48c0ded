#pragma once

#include "connections/ConnectionSecrets.h"

struct PastedURL;
struct SSHResolvedConfig;

/// A secret in the form. One that is stored already is never read into it.
struct DraftSecret {
    /// Replaces the stored secret unless it is empty.
    QString text;
    /// Whatever the Keychain holds is meant for this field, and the user has not removed it.
    bool keepsStored = false;
    /// The Keychain has said that it holds something.
    bool isStored = false;

    bool isSaved() const { return keepsStored && isStored; }
    bool usesStored() const { return keepsStored && text.isEmpty(); }
    bool isUnwanted() const { return !keepsStored && text.isEmpty(); }
};

/// What the connection editor's fields hold, as typed.
struct ConnectionDraft {
    ConnectionDraft() = default;
    explicit ConnectionDraft(const Connection &existing);

    // These take other fields along.
    void setType(DatabaseType type);
    void setConnectionString(const QString &url);
    void setMongoHosts(const QString &hosts);
    void setMongoOverrideURI(const QString &uri);
    void takeSSHSettings(const SSHResolvedConfig &settings);

    bool isSQLite() const { return dbType == DatabaseType::sqlite; }
    bool isMongo() const { return dbType == DatabaseType::mongodb; }
    bool usesTunnel() const { return sshEnabled && !isSQLite(); }
    bool usesMongoURI() const { return isMongo() && !mongoOverrideURI.trimmed().isEmpty(); }
    bool usesSrv() const { return isMongo() && mongoUseSrv; }
    /// Empty for the other engines.
    QStringList mongoHosts() const;
    /// The chosen one, else what suits the server.
    SSLMode sslMode() const;
    QString absoluteFilePath() const;
    /// What an empty name becomes.
    QString defaultName() const;

    /// The fields that count with the chosen engine and SSH authentication.
    const DraftSecret &databaseSecret() const { return isSQLite() ? sqliteKey : password; }
    const DraftSecret &sshSecret() const
    {
        return sshAuthMethod == SSHAuthMethod::keyFile ? sshPassphrase : sshPassword;
    }
    ConnectionSecrets typedSecrets() const;

    /// `record`, which is the saved connection as it is by now or else `original`, with what the user has changed.
    Connection appliedTo(Connection record) const;

    /// As it was when the editor opened; for a new connection it only gives the identifier and the defaults.
    Connection original;
    bool isNew = true;

    bool useConnectionURL = true;
    bool showAdvanced = false;
    QString connectionString;

    DatabaseType dbType = DatabaseType::postgresql;
    QString name;
    ConnectionEnvironment environment = ConnectionEnvironment::development;
    QString host = "localhost";
    QString port = "5432";
    QString user = "postgres";
    DraftSecret password;
    QString database;
    /// By the user, a URL or the saved record.
    std::optional<SSLMode> chosenSSLMode;
    QString dockerContainer;
    bool requiresTouchID = false;

    QString filePath;
    bool sqliteEncryptionEnabled = false;
    DraftSecret sqliteKey;

    bool sshEnabled = false;
    QString sshHost;
    QString sshPort = "22";
    QString sshUser;
    SSHAuthMethod sshAuthMethod = SSHAuthMethod::password;
    DraftSecret sshPassword;
    QString sshKeyPath = "~/.ssh/id_rsa";
    DraftSecret sshPassphrase;

    QString mongoHostsCSV;
    bool mongoUseSrv = false;
    bool mongoTLS = false;
    // Empty stands for the server's default.
    QString mongoAuthSource;
    QString mongoAuthMechanism;
    QString mongoReplicaSet;
    QString mongoReadPreference;
    QString mongoWriteConcern;
    QString mongoOverrideURI;

private:
    /// Of the stored secrets only those remain that the saved connection uses.
    void forgetUnusedSecrets();
    void takeAddress(const Connection &connection);
    void takeMongoURIOptions(const QString &uri);
    void takeURL(const PastedURL &url, const PastedURL &previous);
    Connection described() const;
    void describeServer(Connection &connection) const;
    void describeMongoOptions(Connection &connection) const;
};

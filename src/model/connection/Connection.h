#pragma once

#include "model/DatabaseType.h"
#include "platform/Timestamp.h"

#include <QStringList>
#include <QUuid>

enum class SSHAuthMethod { password, keyFile, agent };
constexpr auto rawValues(SSHAuthMethod) { return std::array { "password", "keyFile", "agent" }; }

/// The raw values are libpq's words.
enum class SSLMode { disable, prefer, require, verifyCa, verifyFull };
constexpr auto rawValues(SSLMode) { return std::array { "disable", "prefer", "require", "verify-ca", "verify-full" }; }

enum class ConnectionEnvironment { production, staging, development, local, custom };
constexpr auto rawValues(ConnectionEnvironment)
{
    return std::array { "production", "staging", "development", "local", "custom" };
}

enum class ConnectionColor { red, orange, green, blue, purple, custom };
constexpr auto rawValues(ConnectionColor)
{
    return std::array { "red", "orange", "green", "blue", "purple", "custom" };
}

/// As 0xRRGGBB.
constexpr quint32 rgbValue(ConnectionColor color)
{
    return std::array<quint32, 6> { 0xEF4444, 0xF59E0B, 0x22C55E, 0x3B82F6, 0x8B5CF6, 0x3B82F6 }.at(size_t(color));
}

struct SSHConfig {
    QString host;
    qint64 port = 22;
    QString user;
    SSHAuthMethod authMethod = SSHAuthMethod::password;
    std::optional<QString> keyPath;
    std::optional<QString> agentSocket;

    bool operator==(const SSHConfig &) const = default;
};

/// What a connection created by Local Snapshot records about its origin and its resources.
struct ManagedSnapshotMetadata {
    enum class Backend { docker, localPostgreSQL };

    QUuid snapshotID;
    Backend backend = Backend::docker;
    QUuid sourceConnectionID;
    Timestamp createdAt;
    std::optional<QString> dockerContainer;
    std::optional<QString> dockerVolume;
    std::optional<QUuid> parentConnectionID;
    std::optional<QString> sourceConnectionName;
    std::optional<QString> rootTableName;
    std::optional<qint64> rowCount;
    std::optional<qint64> tableCount;
    std::optional<qint64> sourcePostgreSQLMajor;
    std::optional<qint64> replacedColumnCount;
    /// Those that look private and were kept all the same.
    std::optional<qint64> keptColumnCount;

    bool operator==(const ManagedSnapshotMetadata &) const = default;
};
constexpr auto rawValues(ManagedSnapshotMetadata::Backend) { return std::array { "docker", "localPostgreSQL" }; }

/// A column that the user had replaced in a local snapshot, though nothing about it called for that.
struct ReplacedColumn {
    QString schema;
    QString table;
    QString column;
    /// The raw value of a SnapshotSanitizationRule.
    QString rule;
    /// The column keeps it when it gets another name.
    int position = 0;

    bool operator==(const ReplacedColumn &) const = default;
};

/// One saved connection. Its secrets are never fields of it: they lie in the Keychain under its `id`.
struct Connection {
    QUuid id = QUuid::createUuid();
    QString name;
    DatabaseType type = DatabaseType::postgresql;
    QString host;
    qint64 port = 0;
    QString user;
    /// For SQLite also the path, when `filePath` is absent.
    QString database;
    std::optional<QString> filePath;
    /// Means nothing on this platform; kept so that saving loses nothing.
    std::optional<QByteArray> fileBookmark;
    bool sqliteEncryptionEnabled = false;
    SSLMode sslMode = SSLMode::prefer;
    ConnectionEnvironment environment = ConnectionEnvironment::development;
    ConnectionColor color = ConnectionColor::blue;
    std::optional<SSHConfig> sshConfig;
    std::optional<QString> dockerContainer;
    bool isFavorite = false;
    bool isReadOnly = false;
    /// The owner of the device is checked before a secret is read.
    bool requiresTouchID = false;
    std::optional<Timestamp> lastConnectedAt;
    Timestamp createdAt = currentTimestamp();
    std::optional<ManagedSnapshotMetadata> managedSnapshot;
    /// In snapshots of this one.
    std::optional<QList<ReplacedColumn>> replacedColumns;
    /// A MongoDB URI without its password. When not empty it holds over the other fields.
    std::optional<QString> connectionString;
    /// Present only for two or more hosts.
    std::optional<QStringList> mongoHosts;
    std::optional<QString> mongoAuthSource;
    std::optional<QString> mongoAuthMechanism;
    std::optional<QString> mongoReplicaSet;
    std::optional<QString> mongoReadPreference;
    std::optional<QString> mongoWriteConcern;
    std::optional<bool> mongoUseSrv;
    std::optional<bool> mongoTLS;

    /// A new connection from a PostgreSQL, MySQL, SQLite or MongoDB URL; nothing when it cannot be read. The URL's
    /// password is left out everywhere.
    static std::optional<Connection> fromConnectionString(const QString &text);

    bool operator==(const Connection &) const = default;
};

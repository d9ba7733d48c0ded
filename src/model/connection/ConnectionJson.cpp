/*
 * Maps connections and the structs inside them to JSON keys and back. A template for each struct
 * lists its keys beside its members, and both directions run through it: to_json passes a const
 * struct and a FieldWriter, from_json a mutable one and a FieldReader. Reading and writing
 * therefore cannot drift apart in their keys. The key strings are the stored form, so a member may
 * be renamed freely, but its key may not.
 */
#include "model/connection/ConnectionJson.h"

#include "platform/json/JsonFields.h"

namespace {

// A member added to Connection needs a line here too; without one it is lost on saving and comes
// back as its default.
void connectionFields(auto &connection, const auto &field)
{
    // A new Connection starts with a random id. Reading has to replace it, as the secrets lie
    // under the saved one.
    field("id", connection.id);
    field("name", connection.name);
    field("type", connection.type);
    field("host", connection.host);
    field("port", connection.port);
    // There is no key for a password: one here would put the secret into the file.
    field("user", connection.user);
    field("database", connection.database);
    field("filePath", connection.filePath);
    field("fileBookmark", connection.fileBookmark);
    field.orDefault("sqliteEncryptionEnabled", connection.sqliteEncryptionEnabled);
    field("sslMode", connection.sslMode);
    field("environment", connection.environment);
    field("color", connection.color);
    field("sshConfig", connection.sshConfig);
    field("dockerContainer", connection.dockerContainer);
    field("isFavorite", connection.isFavorite);
    field("isReadOnly", connection.isReadOnly);
    field("requiresTouchID", connection.requiresTouchID);
    field("lastConnectedAt", connection.lastConnectedAt);
    // Like the id, this has a default made on construction, the current time, which the saved one
    // must replace.
    field("createdAt", connection.createdAt);
    field("managedSnapshot", connection.managedSnapshot);
    field("replacedColumns", connection.replacedColumns);
    field("connectionString", connection.connectionString);
    field("mongoHosts", connection.mongoHosts);
    field("mongoAuthSource", connection.mongoAuthSource);
    field("mongoAuthMechanism", connection.mongoAuthMechanism);
    field("mongoReplicaSet", connection.mongoReplicaSet);
    field("mongoReadPreference", connection.mongoReadPreference);
    field("mongoWriteConcern", connection.mongoWriteConcern);
    field("mongoUseSrv", connection.mongoUseSrv);
    field("mongoTLS", connection.mongoTLS);
}

void sshFields(auto &config, const auto &field)
{
    field("host", config.host);
    field("port", config.port);
    field("user", config.user);
    field("authMethod", config.authMethod);
    // Listed whatever authMethod says, so the path survives while another method is chosen.
    field("keyPath", config.keyPath);
    field("agentSocket", config.agentSocket);
}

// dockerContainer and createdAt are also keys of the connection; here they belong to the
// snapshot's own object and do not clash.
void snapshotFields(auto &metadata, const auto &field)
{
    field("snapshotID", metadata.snapshotID);
    field("backend", metadata.backend);
    field("sourceConnectionID", metadata.sourceConnectionID);
    field("createdAt", metadata.createdAt);
    field("dockerContainer", metadata.dockerContainer);
    field("dockerVolume", metadata.dockerVolume);
    field("parentConnectionID", metadata.parentConnectionID);
    field("sourceConnectionName", metadata.sourceConnectionName);
    field("rootTableName", metadata.rootTableName);
    field("rowCount", metadata.rowCount);
    field("tableCount", metadata.tableCount);
    field("sourcePostgreSQLMajor", metadata.sourcePostgreSQLMajor);
    field("replacedColumnCount", metadata.replacedColumnCount);
    field("keptColumnCount", metadata.keptColumnCount);
}

void replacedColumnFields(auto &replaced, const auto &field)
{
    field("schema", replaced.schema);
    field("table", replaced.table);
    field("column", replaced.column);
    field("rule", replaced.rule);
    field.orDefault("position", replaced.position);
}

}

void to_json(Json &json, const Connection &connection) { connectionFields(connection, FieldWriter { json }); }

// Fills the given object in place; a member that the list leaves out keeps what it had.
void from_json(const Json &json, Connection &connection) { connectionFields(connection, FieldReader { json }); }

void to_json(Json &json, const SSHConfig &config) { sshFields(config, FieldWriter { json }); }

void from_json(const Json &json, SSHConfig &config) { sshFields(config, FieldReader { json }); }

void to_json(Json &json, const ManagedSnapshotMetadata &metadata) { snapshotFields(metadata, FieldWriter { json }); }

void from_json(const Json &json, ManagedSnapshotMetadata &metadata) { snapshotFields(metadata, FieldReader { json }); }

void to_json(Json &json, const ReplacedColumn &replaced) { replacedColumnFields(replaced, FieldWriter { json }); }

void from_json(const Json &json, ReplacedColumn &replaced) { replacedColumnFields(replaced, FieldReader { json }); }

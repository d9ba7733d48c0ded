/*
 * Declares the JSON conversions of a connection and of the structs it holds. They stand beside the
 * structs in the global namespace, where argument-dependent lookup finds them.
 */
#pragma once

#include "model/connection/Connection.h"
#include "platform/json/Json.h"

// The form of a connection in connections.json.

void to_json(Json &json, const Connection &connection);
void from_json(const Json &json, Connection &connection);

void to_json(Json &json, const SSHConfig &config);
void from_json(const Json &json, SSHConfig &config);

void to_json(Json &json, const ReplacedColumn &replaced);
void from_json(const Json &json, ReplacedColumn &replaced);

void to_json(Json &json, const ManagedSnapshotMetadata &metadata);
void from_json(const Json &json, ManagedSnapshotMetadata &metadata);
